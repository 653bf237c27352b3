import { dirname } from 'node:path';
import { fileExists, isMissing } from '../disk/existence';
import { reachFolder } from '../disk/reachFolder';

/** Fails for a file that is not there, and in time for one on a disk that does not answer. */
export async function reachableFile(path: string): Promise<void> {
  await reachFolder(dirname(path)).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (!(await fileExists(path))) throw new Error(`文件不存在：${path}`);
}
