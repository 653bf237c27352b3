const LABEL = String.raw`\[((?:\\.|[^[\]\\])+)\]`;
const DEFINED = new RegExp(`^ {0,3}${LABEL}:`, 'gm');
const SHORT = new RegExp(String.raw`(?<!\])${LABEL}(?:\[\])?(?![[(:])`, 'g');
const NAMED = new RegExp(String.raw`${LABEL}\[\1\]`, 'g');

export interface NamedReferences {
  readonly text: string;
  /** Back to the short form, where the text still is the name. */
  readonly shorten: (text: string) => string;
}

/**
 * `[雾渡]` and `[雾渡][]` lead where their own words say, and nowhere once these are edited. Written as
 * `[雾渡][雾渡]` they still do.
 */
export function withNamedReferences(
  text: string,
  definitions: string,
): NamedReferences | undefined {
  const labels = new Set(
    Array.from(definitions.matchAll(DEFINED), ([, label = '']) => label.toLowerCase()),
  );
  const short = new Map<string, string>();
  const named = text.replace(SHORT, (reference, label: string) => {
    if (!labels.has(label.toLowerCase())) return reference;
    short.set(label, reference);
    return `[${label}][${label}]`;
  });
  if (short.size === 0) return undefined;
  return {
    text: named,
    shorten: (edited) =>
      edited.replace(NAMED, (reference, label: string) => short.get(label) ?? reference),
  };
}
