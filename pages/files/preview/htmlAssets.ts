import { bridge } from '../../bridge/bridge';
import { resolveHtmlAssetPath } from '../../reading/document/assetPaths';

/** A reference where it stands in a page or a stylesheet. */
interface FoundReference {
  readonly from: number;
  readonly to: number;
  readonly reference: string;
}

const ATTRIBUTE = /(?<![\w-])(src|poster|srcset)\s*=\s*(["'])([\s\S]*?)\2/gi;
const CSS_URL = /url\(\s*(["']?)([^)]*?)\1\s*\)/gi;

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
  const urls = [...text.matchAll(CSS_URL)].flatMap((match) => {
    const [whole, , value = ''] = match;
    return found(value, match.index + whole.indexOf(value, 4));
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

/** Pictures that a preview has read, and those being read: each is read once for a page. */
const previewImageCache = new Map<string, string>();
const previewImageReads = new Map<string, Promise<string | undefined>>();

async function readImage(projectId: string, path: string): Promise<string | undefined> {
  const key = `${projectId}:${path}`;
  const known = previewImageCache.get(key);
  if (known !== undefined) return known;
  const reading =
    previewImageReads.get(key) ??
    bridge
      .readImageDataUrl(projectId, path)
      .then((url) => {
        previewImageCache.set(key, url);
        return url;
      })
      .catch(() => undefined)
      .finally(() => previewImageReads.delete(key));
  previewImageReads.set(key, reading);
  return reading;
}

export async function inlineHtmlAssets(
  text: string,
  projectId: string,
  basePath: string,
): Promise<string> {
  const references = collectHtmlAssetRefs(text);
  const urls = await Promise.all(
    references.map(({ reference }) => {
      const path = resolveHtmlAssetPath(basePath, reference);
      return path ? readImage(projectId, path) : undefined;
    }),
  );
  return replaceAt(text, references, urls);
}

const LINK = /<link\b[^>]*>/gi;
const STYLESHEET = /(?<![\w-])rel\s*=\s*(["'])[^"']*\bstylesheet\b[^"']*\1/i;
const HREF = /(?<![\w-])href\s*=\s*(["'])([\s\S]+?)\1/i;

export async function inlineLinkedStylesheets(
  html: string,
  projectId: string,
  htmlPath: string,
): Promise<string> {
  const links = [...html.matchAll(LINK)].filter(([tag]) => STYLESHEET.test(tag));
  const styles: (string | undefined)[] = [];
  for (const [tag] of links) {
    const path = resolveHtmlAssetPath(htmlPath, HREF.exec(tag)?.[2] ?? '');
    styles.push(path && (await readStylesheet(projectId, path).catch(() => undefined)));
  }
  const places = links.map(({ index, 0: tag }) => ({ from: index, to: index + tag.length }));
  return replaceAt(html, places, styles);
}

async function readStylesheet(projectId: string, path: string): Promise<string> {
  const { content } = await bridge.readFile(projectId, path);
  const text = await inlineHtmlAssets(content, projectId, path);
  return `<style>${text.replace(/<\/style/gi, '<\\/style')}</style>`;
}

const VIEWPORT = '<meta name="viewport" content="width=device-width, initial-scale=1">';

/** Without this a page would be laid out for a wide screen, and shrunk. */
export function injectViewportMeta(html: string): string {
  const place = /<head(?:\s[^>]*)?>/i.exec(html) ?? /<html(?:\s[^>]*)?>/i.exec(html);
  if (!place) {
    return `<!doctype html><html><head>${VIEWPORT}</head><body>${html}</body></html>`;
  }
  const end = place.index + place[0].length;
  const isHead = /^<head/i.test(place[0]);
  return html.slice(0, end) + (isHead ? VIEWPORT : `<head>${VIEWPORT}</head>`) + html.slice(end);
}

/** The page with its styles and pictures in it, ready for a frame that can reach nothing. */
export async function prepareHtmlPage(
  html: string,
  projectId: string,
  path: string,
): Promise<string> {
  try {
    const styled = await inlineLinkedStylesheets(html, projectId, path);
    return injectViewportMeta(await inlineHtmlAssets(styled, projectId, path));
  } catch {
    return injectViewportMeta(html);
  }
}
