import { isImagePath } from '../../../shared/fileKinds';
import { baseName } from '../../../shared/paths';
import type { GeneratedImageFile, RunEvent } from '../../../shared/records/runEvent';
import { changesOf } from '../../stores/fileChanges';
import { extractImagePaths, imagePathKey } from './imagePaths';

export interface ReplyImages {
  /** Those that the reply's own run has written. */
  readonly made: readonly GeneratedImageFile[];
  /** Others that the reply names or embeds. Whether they exist is another question. */
  readonly named: readonly GeneratedImageFile[];
}

const asFile = (path: string): GeneratedImageFile => ({ path, name: baseName(path) });

/** Agents name one file now from the work's folder on, now from that of the disk. */
const isSamePath = (a: string, b: string) => a === b || a.endsWith(`/${b}`) || b.endsWith(`/${a}`);

/** The pictures of a reply, each once. */
export function collectImages(text: string, events: readonly RunEvent[]): ReplyImages {
  const made = new Map<string, GeneratedImageFile>();
  for (const event of events) {
    if (event.type !== 'generated-image') continue;
    for (const file of event.files) made.set(imagePathKey(file.path), file);
  }
  for (const { action, path } of changesOf(events)) {
    const key = imagePathKey(path);
    if (action !== 'delete' && isImagePath(path) && !made.has(key)) made.set(key, asFile(path));
  }
  const named = new Map<string, GeneratedImageFile>();
  for (const path of extractImagePaths(text)) {
    const key = imagePathKey(path);
    const isKnown = [...made.keys(), ...named.keys()].some((known) => isSamePath(known, key));
    if (!isKnown) named.set(key, asFile(path));
  }
  return { made: [...made.values()], named: [...named.values()] };
}
