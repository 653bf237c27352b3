import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isMissing } from './existence';

/**
 * Makes a folder and those above it that are missing, for places that the author names: where none can
 * ever be made, Node's own way of doing it tries for ever, with a whole core.
 */
export async function makeFolder(folder: string): Promise<void> {
  const make = () =>
    mkdir(folder).catch((error) => {
      if (error.code !== 'EEXIST') throw error;
    });
  await make().catch(async (error) => {
    if (!isMissing(error) || dirname(folder) === folder) throw error;
    await makeFolder(dirname(folder));
    await make();
  });
}
