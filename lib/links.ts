const ADDRESS = /\([^()]*(?:\([^()]*\)[^()]*)*\)/.source;
const PICTURE = new RegExp(`!\\[(?:[^[\\]]*\\]${ADDRESS}|\\[[^[\\]]*\\]\\])`, 'g');
const LINK = new RegExp(`\\[([^[\\]]*)\\]${ADDRESS}`, 'g');
const LINKED_NOTE = /\[\[([^[\]|]*)(?:\|[^[\]]*)?\]\]/g;

/** A text with the words of its links in their place. Pictures have none. */
export const withoutLinks = (markdown: string): string =>
  markdown.includes('[')
    ? markdown.replace(PICTURE, ' ').replace(LINK, '$1').replace(LINKED_NOTE, '$1')
    : markdown;

/** As its reader sees a text: [[周敬尧|师父]] is the note on 周敬尧, and shows 师父. */
export const withShownLinks = (markdown: string): string =>
  withoutLinks(markdown.replace(/\[\[[^[\]|]*\|([^[\]]*)\]\]/g, '$1'));
