import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { bookDeconFolder } from '../projects/stateRoots';
import { isFolderName } from './library';

const MOST_CHARS = 400;

/** What the agent said when it ended, as one plain line for a dialog. */
export async function readAgentFinalMessage(runId: string): Promise<string> {
  if (!isFolderName(runId)) return '';
  const path = join(bookDeconFolder(), 'runs', runId, 'response.md');
  const reply = await readFile(path, 'utf8').catch(() => '');
  const line = reply
    .replace(/^#{1,6}\s*/gm, '')
    .replaceAll('**', '')
    .replace(/\s+/g, ' ')
    .trim();
  return line.length > MOST_CHARS ? `${line.slice(0, MOST_CHARS)}…` : line;
}
