const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  gt: '>',
  hellip: '…',
  ldquo: '“',
  lt: '<',
  mdash: '—',
  nbsp: ' ',
  quot: '"',
  rdquo: '”',
};

const decodeEntities = (text: string) =>
  text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (entity, hex, decimal, name) => {
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    if (name) return ENTITIES[name.toLowerCase()] ?? entity;
    return code <= 0x10ffff ? String.fromCodePoint(code) : entity;
  });

const withoutTags = (html: string) => html.replace(/<[^>]+>/g, '').trim();

/** The readable part of a web page: its title, and its text with headings, lists and links. */
export function toMarkdown(html: string): { readonly title: string; readonly markdown: string } {
  const title = /<title[^>]*>(.*?)<\/title>/is.exec(html)?.[1] ?? '';
  const markdown = html
    .replace(/<!--.*?-->/gs, '')
    .replace(/<(script|style|head|nav|footer|noscript|svg)\b.*?<\/\1\s*>/gis, '')
    .replace(/\s+/g, ' ')
    .replace(
      /<h([1-6])[^>]*>(.*?)<\/h\1>/gi,
      (_all, level, text) => `\n\n${'#'.repeat(Number(level))} ${withoutTags(text)}\n\n`,
    )
    .replace(/<a\b[^>]*?href="(https?:[^"]+)"[^>]*>(.*?)<\/a>/gi, (_all, address, text) =>
      withoutTags(text) ? `[${withoutTags(text)}](${address})` : '',
    )
    .replace(/<li[^>]*>/gi, '\n- ')
    .replace(/<br[^>]*>/gi, '\n')
    .replace(/<\/(p|div|section|article|ul|ol|table|tr|blockquote)>/gi, '\n\n')
    .replace(/<[^>]+>/g, '')
    .replace(/ *\n */g, '\n')
    .replace(/\n{3,}/g, '\n\n');
  return { title: decodeEntities(title).trim(), markdown: decodeEntities(markdown).trim() };
}
