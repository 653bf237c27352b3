import { constants } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';

/** Windows has no pipes to wait for. */
export const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/**
 * Reads a file that may be a stranger's. Their folder may hold a pipe that never speaks, or a link to a
 * device that never ends: one would take a thread for good, the other all memory.
 */
export async function readPlainFile(path: string): Promise<Buffer> {
  const details = await stat(path);
  // A folder says so itself.
  if (!details.isFile() && !details.isDirectory()) throw new Error(`Not a file: ${path}`);
  return readFile(path);
}
