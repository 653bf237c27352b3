import { createReadStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileExists, readIfPresent } from '../disk/existence';
import { replaceFile } from '../disk/replaceFile';
import { requirePathSegment } from './projectId';
import { projectStateRoot } from './stateRoots';

/** Folders of this name hold whole documents of the author's, which are no records to be handed on. */
export const COPIES = 'copies';

// The record of a run holds its texts, but no long ones and nothing that is no text. What a run wrote over, or an undo
// took away, lies here under its digest, so that it can be put back. So does what an agent has read: what its author has
// added since shows beside that.
export const placeOfRemoved = (projectId: string, hash: string): string =>
  join(projectStateRoot(projectId), COPIES, requirePathSegment(hash));

/** Keeps a text under its digest, from memory or from a file. */
export async function keepRemoved(
  projectId: string,
  hash: string,
  text: Uint8Array | { readonly file: string },
): Promise<void> {
  const place = placeOfRemoved(projectId, hash);
  if (await fileExists(place)) return;
  await mkdir(dirname(place), { recursive: true });
  const content = 'file' in text ? createReadStream(text.file) : text;
  // On a full disk no half of it may stand for the whole.
  await replaceFile(place, content, { temporary: `${place}.new` });
}

export const readRemoved = (projectId: string, hash: string): Promise<Buffer | undefined> =>
  readIfPresent(placeOfRemoved(projectId, hash));

/** Keeps the text that an undo of a change takes away, unless the record of the change tells it. */
export async function keepTaken(projectId: string, changeId: string, text?: string): Promise<void> {
  const place = placeOfRemoved(projectId, changeId);
  if (text === undefined) return rm(place, { force: true });
  await mkdir(dirname(place), { recursive: true });
  await replaceFile(place, text, { temporary: `${place}.new` });
}
