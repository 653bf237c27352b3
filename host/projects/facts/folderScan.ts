import {
  type CountedFile,
  isCounted,
  type ReadText,
  toCountedFile,
} from '../../../lib/facts/countedFiles';
import { decodeDocument } from '../../workspace/documents';
import { describeWorkFiles, listWorkFiles, readWorkFile } from '../../workspace/workFiles';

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
      const bytes = await readWorkFile(folder, path, maxBytes);
      return bytes.subarray(0, 8000).includes(0) ? null : decodeDocument(bytes);
    } catch {
      return null;
    }
  };
