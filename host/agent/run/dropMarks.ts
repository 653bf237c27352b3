import { join } from 'node:path';
import type { ProjectRecord } from '../../../shared/records/project';
import { changingDocuments } from '../../disk/documents';
import { replaceDocument } from '../../disk/replaceDocument';
import { readWorkFile } from '../../disk/workFiles';

const MARK = Buffer.from('\uFEFF');

/**
 * Older programs of Windows put a mark before a text, which no command shows. The agent program takes it for a part of
 * the first line and finds that in no patch, however often the model tries. So a text that it is about to patch goes on
 * without: nobody needs the mark any more.
 */
export const dropMarks = (
  { id, folderPath }: ProjectRecord,
  paths: Iterable<string> = [],
): Promise<void> =>
  changingDocuments(id, async () => {
    for (const path of paths) {
      const bytes = await readWorkFile(folderPath, path).catch(() => undefined);
      if (!bytes?.subarray(0, MARK.length).equals(MARK)) continue;
      const isExpected = (now?: Buffer) => now?.equals(bytes) === true;
      const text = bytes.subarray(MARK.length);
      // A file that cannot be written is left to the patch.
      await replaceDocument(join(folderPath, path), text, isExpected).catch(() => {});
    }
  });
