import { decoded } from '../../../shared/addresses';
import { isImagePath } from '../../../shared/fileKinds';
import { withSlashes } from '../../../shared/paths';

/** Where the workbench puts generated pictures; prose often runs straight into the path. */
const IMAGE_FOLDER = '成品/图片/';
/** Folders of older image tools: paths are the same picture when they agree from there on. */
const GENERATED_IMAGE_FOLDERS = [
  'openrouter-gpt-image-2/image/',
  'garden-gpt-image-2/image/',
] as const;

const PART = String.raw`[^\s"'“”‘’<>()（）[\]【】《》「」『』{},，。;；:：!！?？、…|*\u0060]`;
const ENDING = String.raw`\.(?:png|jpe?g|webp|gif|svg|bmp|avif|ico)(?!\w)`;
/**
 * Web addresses are taken whole, so that no path is found inside one. No path is longer: thousands of slashes would
 * each be read with all behind them.
 */
const CANDIDATE = new RegExp(
  String.raw`[a-z][a-z\d+.-]{0,30}:\/\/\S+|(?<!${PART})${PART}{0,999}\/${PART}{0,255}?${ENDING}`,
  'giu',
);
/** A second download of a file is called "封面(1).png". */
const MARKDOWN_IMAGE = /!\[[^[\]]*\]\(((?:[^()]|\([^()]*\))*)\)/g;
/** What a picture is called stands behind its path. */
const IMAGE_TITLE = /(?<!\s)\s+(?:"[^"]*"|'[^']*')\s*$/;

/** A path as written in a text, without what belongs to the sentence around it. */
export function cleanPathToken(text: string): string {
  const bare = text
    .trim()
    .replace(/^`+|(?<!`)`+$/g, '')
    .replace(/(?<![),，。；;:：])[),，。；;:：]+$/, '');
  return /^<.*>$/.test(bare) ? bare.slice(1, -1).trim() : bare;
}

/** Picture paths that stand in prose: a folder at least, and no part of a web address. */
const pathsInProse = (text: string): string[] =>
  [...text.matchAll(CANDIDATE)]
    .map(([found]) => found)
    .filter((found) => !/^[a-z][a-z\d+.-]*:\/\//i.test(found))
    .map((found) =>
      found.startsWith('/') ? found : found.slice(Math.max(0, found.indexOf(IMAGE_FOLDER))),
    );

export function extractImagePaths(text: string): string[] {
  const embedded = [...text.matchAll(MARKDOWN_IMAGE)].map(([, target = '']) =>
    decoded(target.replace(IMAGE_TITLE, '')),
  );
  const written = pathsInProse(text.replace(MARKDOWN_IMAGE, ' '));
  return [...embedded, ...written].map(cleanPathToken).filter(isImagePath);
}

/** Two paths with one key are the same picture. */
export function imagePathKey(path: string): string {
  const key = withSlashes(cleanPathToken(path)).toLowerCase();
  for (const folder of GENERATED_IMAGE_FOLDERS) {
    const at = key.lastIndexOf(folder);
    if (at >= 0) return key.slice(at);
  }
  return key;
}

export function formatByteSize(bytes = 0): string {
  if (!(bytes >= 1)) return '';
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
