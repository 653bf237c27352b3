import { realpath } from 'node:fs/promises';
import type { JsonRecord } from '../../../shared/jsonValues';
import type { ProjectRecord } from '../../../shared/records/project';
import { changingDocuments } from '../../disk/documents';
import { isInside, toProjectRelative } from '../../disk/projectPaths';
import { replaceDocument } from '../../disk/replaceDocument';
import { readWorkFile } from '../../disk/workFiles';
import { placesInPatch } from './readPaths';

const MARK = Buffer.from('\uFEFF');

/**
 * Older programs of Windows put a mark before a text, which no command shows. The agent program takes it for a part of
 * the first line and finds that in no patch, however often the model tries. So a text that it is about to patch goes on
 * without: nobody needs the mark any more.
 */
export const dropMarks = (
  { id, folderPath }: ProjectRecord,
  calls: readonly JsonRecord[],
): Promise<void> =>
  changingDocuments(id, async () => {
    for (const place of calls.flatMap((call) => placesInPatch(call, folderPath))) {
      if (!isInside(folderPath, place)) continue;
      const path = toProjectRelative(folderPath, place);
      const bytes = await readWorkFile(folderPath, path).catch(() => undefined);
      if (!bytes?.subarray(0, MARK.length).equals(MARK)) continue;
      const isExpected = (now?: Buffer) => now?.equals(bytes) === true;
      const text = bytes.subarray(MARK.length);
      // Where a disk takes EP1.md and ep1.md for one file, it keeps the name that it has.
      const file = await realpath(place).catch(() => place);
      // A file that cannot be written is left to the patch.
      await replaceDocument(file, text, isExpected).catch(() => {});
    }
  });
