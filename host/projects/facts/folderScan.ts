import {
  type CountedFile,
  isCounted,
  type ReadText,
  toCountedFile,
} from '../../../lib/facts/countedFiles';
import { isTextChapterFileName } from '../../../lib/manuscript';
import { baseName } from '../../../shared/paths';
import { decodeDocument, HEAD_BYTES, isReadable } from '../../disk/documents';
import { describeWorkFiles, listWorkFiles, readWorkFile } from '../../disk/workFiles';

/** Every document of the project, depth first. What cannot be read is passed by. */
export async function scanProjectFolder(folder: string): Promise<CountedFile[]> {
  const { paths } = await listWorkFiles(folder);
  const counted = paths.filter(isCounted);
  const found = await describeWorkFiles(folder, counted);
  return counted.flatMap((path, index) => {
    const details = found[index];
    return details ? [toCountedFile(path, details.mtimeMs)] : [];
  });
}

export const textsOf =
  (folder: string): ReadText =>
  async (path, maxBytes) => {
    try {
      // A film of some gigabytes would fill the memory before it turns out to be none.
      const isSurelyText = isTextChapterFileName(baseName(path));
      if (!isSurelyText && !isReadable(await readWorkFile(folder, path, HEAD_BYTES))) return null;
      const bytes = await readWorkFile(folder, path, maxBytes);
      return isReadable(bytes) ? decodeDocument(bytes) : null;
    } catch {
      return null;
    }
  };
