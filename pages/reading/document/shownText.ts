const BLOCK =
  /^(?:P|H[1-6]|UL|OL|LI|BLOCKQUOTE|PRE|HR|TABLE|T[HRD]|THEAD|TBODY|SECTION|HEADER|D[LTD]|DIV)$/;

const isBlock = (node: Node | null): boolean => BLOCK.test(node?.nodeName ?? '');

/** How many line feeds a block has above it, where another one stands there. */
function linesAbove(block: Element): number {
  // A list stands below the words of its item.
  if (block.matches('li > :is(ul, ol)')) return 1;
  if (!isBlock(block) || !block.previousElementSibling || block.matches('td, th, dd')) return 0;
  return block.matches('li, tr, dt, li > :not(p)') ? 1 : 2;
}

/** What a page says at this place otherwise than by its text. */
function signOf(element: Element): string | undefined {
  if (element.matches('[data-footnote-backref]')) return '';
  if (element.matches('br')) return '\n';
  if (element.matches('hr')) return '———';
  if (element.matches('[data-type="frontmatter"]')) return `---\n${element.textContent}\n---`;
  if (element.matches('sup')) return `[${element.textContent}]`;
  if (element.matches('dt')) return `[${element.textContent}] `;
  return element.getAttribute('data-value') ?? undefined;
}

/**
 * What a page shows as plain text, as the forms of publishers take it: no marks, a blank line between two
 * paragraphs, and two between scenes.
 */
export function shownText(page: Node): string {
  let text = '';
  let lines = 0;
  const say = (words: string) => {
    if (!words) return;
    if (text) text += '\n'.repeat(lines);
    text += words;
    lines = 0;
  };
  const read = (node: Node) => {
    if (node instanceof Text) {
      const isBetween = isBlock(node.previousSibling) || isBlock(node.nextSibling);
      if (!isBetween || node.data.trim()) say(node.data);
    }
    if (node instanceof Element) {
      // An empty paragraph is one more blank line.
      if (node.matches('p:empty:not(td > p, th > p, li > p)')) lines = Math.max(lines, 2) + 1;
      else lines = Math.max(lines, linesAbove(node));
      if (node.matches('td + td, th + th')) say('\t');
      const sign = signOf(node);
      if (sign !== undefined) return say(sign);
      const list = node.parentElement;
      const number =
        list instanceof HTMLOListElement && list.start + [...list.children].indexOf(node);
      if (node.matches('li')) say(number === false ? '• ' : `${number}. `);
    }
    node.childNodes.forEach(read);
  };
  read(page);
  return text;
}
