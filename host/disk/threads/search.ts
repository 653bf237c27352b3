import { isUtf8 } from 'node:buffer';
import { extname, join } from 'node:path';
import { MAX_EDITABLE_BYTES } from '../../../shared/documentLimit';
import type { ProjectSearchHit } from '../../../shared/records/file';
import { inNameOrder } from '../../../shared/sorting';
import { excludedProjectDirectoryNames } from '../../constants';
import { decodeDocument } from '../documents';
import { readShown } from './listing';
import { readPages } from './readPages';

const SEARCHED = ['.md', '.txt', '.json', '.csv', '.tsv'];
const PREVIEW_LENGTH = 180;

/** The author's texts in the order of the listings: what lies in sub-folders comes first. */
export function listSearched(root: string, prefix = ''): string[] {
  try {
    const entries = inNameOrder(readShown(join(root, prefix), false), ({ name }) => name);
    const folders = entries.filter(({ isFolder }) => isFolder);
    const files = entries.filter(({ isFolder }) => !isFolder);
    return [
      ...folders
        .filter(({ name }) => !excludedProjectDirectoryNames.has(name))
        .flatMap(({ name }) => listSearched(root, `${prefix}${name}/`)),
      ...files
        .filter(({ name }) => SEARCHED.includes(extname(name).toLowerCase()))
        .map(({ name }) => prefix + name),
    ];
  } catch {
    return [];
  }
}

const searchFile = (root: string, path: string, words: string): ProjectSearchHit[] =>
  readPages(join(root, path), (readOn) => {
    const bytes = readOn();
    if (bytes.length > MAX_EDITABLE_BYTES) return [];
    // Chinese knows no case, so that most searches need not decode what they pass.
    const hasCase = words !== words.toUpperCase();
    if (!hasCase && !bytes.includes(words) && isUtf8(bytes)) return [];
    const text = decodeDocument(bytes);
    if (hasCase && !text.toLowerCase().includes(words)) return [];
    return text
      .split('\n')
      .flatMap((line, index) =>
        line.toLowerCase().includes(words)
          ? [{ path, line: index + 1, preview: line.trim().slice(0, PREVIEW_LENGTH) }]
          : [],
      );
  }) ?? [];

/** The lines that hold the words, which are in lower case; theirs may be in any. */
export const searchFiles = (
  root: string,
  paths: readonly string[],
  words: string,
): ProjectSearchHit[] => paths.flatMap((path) => searchFile(root, path, words));
