import { oneAnswer } from '../../../shared/oneAnswer';
import { bridge } from '../../bridge/bridge';
import { resolveHtmlAssetPath } from '../../reading/document/assetPaths';

/** A reference where it stands in a page or a stylesheet. */
interface FoundReference {
  readonly from: number;
  readonly to: number;
  readonly reference: string;
}

const ATTRIBUTE = /(?<![\w-])(src|poster|srcset)\s*=\s*(["'])([\s\S]*?)\2/gi;
const CSS_URL = /url\(/gi;
const QUOTES = /^(["'])([\s\S]*)\1$/;

interface Enclosed {
  /** Where the opening begins. */
  readonly at: number;
  /** What stands behind it, up to the end. */
  readonly from: number;
  readonly to: number;
}

/**
 * What stands between an opening and the next end. Each place is looked at once, whatever a page
 * that means harm is made of.
 */
function* enclosed(text: string, opening: RegExp, end: string): Generator<Enclosed> {
  let done = 0;
  for (const { index, 0: start } of text.matchAll(opening)) {
    if (index < done) continue;
    const from = index + start.length;
    const to = text.indexOf(end, from);
    if (to < 0) return;
    done = to + end.length;
    yield { at: index, from, to };
  }
}

function found(text: string, from: number): FoundReference[] {
  const reference = text.trim();
  const start = from + text.indexOf(reference);
  return reference ? [{ from: start, to: start + reference.length, reference }] : [];
}

/** Each picture of a `srcset`: the first word between two commas. */
function candidates(value: string, from: number): FoundReference[] {
  let at = from;
  return value.split(',').flatMap((part) => {
    const start = at;
    at += part.length + 1;
    const word = /\S+/.exec(part);
    return word ? found(word[0], start + word.index) : [];
  });
}

/** Everything that a page or a stylesheet refers to, in the order of the text. */
export function collectHtmlAssetRefs(text: string): FoundReference[] {
  const attributes = [...text.matchAll(ATTRIBUTE)].flatMap((match) => {
    const [whole, name = '', , value = ''] = match;
    const from = match.index + whole.length - 1 - value.length;
    return name.toLowerCase() === 'srcset' ? candidates(value, from) : found(value, from);
  });
  const urls = [...enclosed(text, CSS_URL, ')')].flatMap(({ from, to }) => {
    const written = text.slice(from, to);
    const value = QUOTES.exec(written.trim())?.[2] ?? written;
    return found(value, from + written.indexOf(value));
  });
  return [...attributes, ...urls].sort((a, b) => a.from - b.from);
}

/** Puts other texts where the references stand, and leaves everything else as it is. */
function replaceAt(
  text: string,
  places: readonly Omit<FoundReference, 'reference'>[],
  replacements: readonly (string | undefined)[],
): string {
  let result = '';
  let at = 0;
  places.forEach(({ from, to }, index) => {
    const replacement = replacements[index];
    if (replacement === undefined || from < at) return;
    result += text.slice(at, from) + replacement;
    at = to;
  });
  return result + text.slice(at);
}

/** What all pictures of a page may weigh: they stand in its text, which no window holds at any length. */
const MAX_PAGE_BYTES = 64 * 1024 * 1024;

/** A picture is read once for all its places. The next preview reads it anew. */
const readImage = (projectId: string, path: string, budget: number): Promise<string | undefined> =>
  oneAnswer(`picture ${projectId}:${path}`, () =>
    bridge.readImageDataUrl(projectId, path, budget).catch(() => undefined),
  );

export async function inlineHtmlAssets(
  text: string,
  projectId: string,
  basePath: string,
): Promise<string> {
  const references = collectHtmlAssetRefs(text);
  const budget = Math.floor(MAX_PAGE_BYTES / references.length);
  const urls = await Promise.all(
    references.map(({ reference }) => {
      const path = resolveHtmlAssetPath(basePath, reference);
      return path ? readImage(projectId, path, budget) : undefined;
    }),
  );
  return replaceAt(text, references, urls);
}

const LINK = /<link\b/gi;
const LINK_ATTRIBUTE = /(?<![\w-])(rel|href)\s*=\s*(["'])([\s\S]*?)\2/gi;

/** The stylesheet that a link names. Anything else in its place would be text for the page's scripts. */
function stylesheetOf(tag: string): string | undefined {
  const written = [...tag.matchAll(LINK_ATTRIBUTE)];
  const attribute = (name: string) =>
    written.find(([, is = '', , value]) => is.toLowerCase() === name && value)?.[3];
  return /\bstylesheet\b/i.test(attribute('rel') ?? '') ? attribute('href') : undefined;
}

export async function inlineLinkedStylesheets(
  html: string,
  projectId: string,
  htmlPath: string,
): Promise<string> {
  const links = [...enclosed(html, LINK, '>')].map(({ at, to }) => ({ from: at, to: to + 1 }));
  const styles: (string | undefined)[] = [];
  for (const { from, to } of links) {
    const path = resolveHtmlAssetPath(htmlPath, stylesheetOf(html.slice(from, to)) ?? '');
    const isStylesheet = path?.toLowerCase().endsWith('.css');
    styles.push(
      isStylesheet && path
        ? await readStylesheet(projectId, path).catch(() => undefined)
        : undefined,
    );
  }
  return replaceAt(html, links, styles);
}

async function readStylesheet(projectId: string, path: string): Promise<string | undefined> {
  const { content, isOutside } = await bridge.readFile(projectId, path);
  if (isOutside) return undefined;
  const text = await inlineHtmlAssets(content, projectId, path);
  return `<style>${text.replace(/<\/style/gi, '<\\/style')}</style>`;
}

const VIEWPORT = '<meta name="viewport" content="width=device-width, initial-scale=1">';

/** Without this a page would be laid out for a wide screen, and shrunk. */
export function injectViewportMeta(html: string): string {
  const opening = (name: string) =>
    enclosed(html, new RegExp(`<${name}(?=[\\s>])`, 'gi'), '>').next().value;
  const head = opening('head');
  const place = head ?? opening('html');
  if (!place) {
    return `<!doctype html><html><head>${VIEWPORT}</head><body>${html}</body></html>`;
  }
  const end = place.to + 1;
  return html.slice(0, end) + (head ? VIEWPORT : `<head>${VIEWPORT}</head>`) + html.slice(end);
}

/**
 * A page that is fed as text has no address: its links to its own places need one, and those to other
 * files would leave a blank sheet.
 */
const LINKS = `<base href="about:srcdoc"><script>addEventListener('click', (event) => {
  const link = event.target.closest?.('a[href]')?.getAttribute('href');
  if (link && !/^(#|[a-z][a-z\\d+.-]*:)/i.test(link)) event.preventDefault();
});</script>`;

const withLinks = (html: string): string =>
  /<base\b/i.test(html) ? html : html.replace(VIEWPORT, () => VIEWPORT + LINKS);

/** The page with its styles and pictures in it, ready for a frame that can reach nothing. */
export async function prepareHtmlPage(
  html: string,
  projectId: string,
  path: string,
): Promise<string> {
  try {
    const styled = await inlineLinkedStylesheets(html, projectId, path);
    return withLinks(injectViewportMeta(await inlineHtmlAssets(styled, projectId, path)));
  } catch {
    return withLinks(injectViewportMeta(html));
  }
}
