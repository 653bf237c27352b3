const ADDRESS = /\([^()]*(?:\([^()]*\)[^()]*)*\)/.source;
const PICTURE = new RegExp(`!\\[(?:[^[\\]]*\\]${ADDRESS}|\\[[^[\\]]*\\]\\])`, 'g');
const LINK = new RegExp(`\\[([^[\\]]*)\\]${ADDRESS}`, 'g');
const LINKED_NOTE = /\[\[([^[\]|]*)(?:\|[^[\]]*)?\]\]/g;

/** A text with the words of its links in their place. Pictures have none. */
export const withoutLinks = (markdown: string): string =>
  markdown.replace(PICTURE, ' ').replace(LINK, '$1').replace(LINKED_NOTE, '$1');
