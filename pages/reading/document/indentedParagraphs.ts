interface Reader {
  data(): { micromarkExtensions?: unknown[] };
}

/**
 * Four blanks before a paragraph are its indent, as text files of Chinese authors have it. Markdown would
 * take them for code.
 */
export function indentedParagraphs(this: Reader): void {
  const data = this.data();
  data.micromarkExtensions = [
    ...(data.micromarkExtensions ?? []),
    { disable: { null: ['codeIndented'] } },
  ];
}
