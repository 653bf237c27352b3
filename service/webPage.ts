import { Parser } from 'htmlparser2';

/** What a page holds beside what it says. */
const UNREAD = new Set(['script', 'style', 'head', 'nav', 'footer', 'noscript', 'svg']);
const PARAGRAPHS = new Set([
  'p',
  'div',
  'section',
  'article',
  'ul',
  'ol',
  'table',
  'tr',
  'blockquote',
]);

/** No page that is meant to be read lies deeper, and each level makes the next one dearer. */
const MAX_DEPTH = 500;

/** A piece of the text that is finished only at its end tag: a heading, or a link with its address. */
interface Piece {
  readonly tag: string;
  readonly address?: string;
  text: string;
}

const isHeading = (tag: string) => /^h[1-6]$/.test(tag);

function written({ tag, address, text }: Piece): string {
  const words = text.trim();
  if (!isHeading(tag)) return words && `[${words}](${address})`;
  return `\n\n${'#'.repeat(Number(tag[1]))} ${words}\n\n`;
}

const tidy = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** The readable part of a web page: its title, and its text with headings, lists and links. */
export function toMarkdown(html: string): { readonly title: string; readonly markdown: string } {
  let title = '';
  let markdown = '';
  let isTitle = false;
  let unread = 0;
  let depth = 0;
  let words = '';
  let piece: Piece | undefined;
  /** Blanks count once, also where a text comes in several parts. */
  const add = (text: string) => {
    const all = words.replace(/\s+/g, ' ') + text;
    words = '';
    if (piece) piece.text += all;
    else markdown += all;
  };
  const finish = () => {
    add('');
    if (piece) markdown += written(piece);
    piece = undefined;
  };

  // One pass: a page may be made to cost whoever looks at its beginnings again and again.
  const parser = new Parser({
    onopentag(tag, { href = '' }) {
      depth += 1;
      if (depth > MAX_DEPTH) parser.pause();
      if (tag === 'title') isTitle = title === '';
      if (UNREAD.has(tag)) unread += 1;
      if (unread > 0) return;
      if (tag === 'br') add('\n');
      if (tag === 'li') add('\n- ');
      const isLink = tag === 'a' && /^https?:/i.test(href);
      if (isLink && piece) return;
      if (isLink || isHeading(tag)) {
        finish();
        piece = { tag, address: href, text: '' };
      }
    },
    ontext(text) {
      if (isTitle) title += text;
      else if (unread === 0) words += text;
    },
    onclosetag(tag) {
      depth -= 1;
      if (tag === 'title') isTitle = false;
      if (UNREAD.has(tag)) unread -= 1;
      else if (unread > 0) return;
      else if (tag === piece?.tag) finish();
      else if (PARAGRAPHS.has(tag)) add('\n\n');
    },
  });
  parser.end(html);
  finish();
  return { title: title.trim(), markdown: tidy(markdown) };
}
