/** The tags that one finds in documents. In capitals, <S> is a rank and <Boss> somebody to fight. */
const NAMES =
  'a|abbr|article|aside|audio|b|bdo|big|blockquote|center|cite|code|col|colgroup|dd|del|details|div|dl|dt|em|figcaption|figure|font|footer|h[1-6]|header|hr|i|iframe|img|ins|kbd|li|mark|nav|ol|p|picture|pre|q|rp|rt|ruby|s|samp|script|section|small|source|span|strike|strong|style|sub|summary|sup|svg|table|tbody|td|tfoot|th|thead|tr|tt|u|ul|var|video|wbr';

/** How a block of tags begins, or a note that nobody sees. */
export const BLOCK_START = new RegExp(`^<(?:!--|/?(?:${NAMES})[\\s/>])`);

/** A line break stands in a line like any other sign. */
export const TAG_START = new RegExp(`^<(?:!--|/?(?:${NAMES}|br|BR)[\\s/>])`);

const HIDDEN = new RegExp(
  `<!--.*?-->|<(script|style)[\\s>].*?</\\1>|</?(?:${NAMES})(?:[\\s/][^<>]*)?>`,
  'gs',
);

/** The words that stand between tags. */
export const withoutTags = (text: string): string =>
  text.replace(/<br\s*\/?>\n?/gi, '\n').replace(HIDDEN, '');
