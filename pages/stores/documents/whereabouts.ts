import { isEditableTextPath } from '../../../shared/fileKinds';
import { baseName } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { isMostlyIn } from '../../../shared/textLikeness';
import { bridge } from '../../bridge/bridge';
import type { OpenFile } from '../rightPanelTabs';

type Files = readonly ProjectFileEntry[];

/** The files of each work as they were last listed. */
const latest = new Map<string, Files>();
/** For an open document that is missing, the files as they lay while it was there. */
const whenThere = new Map<string, Files>();

const keyOf = (projectId: string, { path }: OpenFile) => `${projectId}:${path}`;

export function rememberPlaces(
  projectId: string,
  documents: readonly OpenFile[],
  files: Files,
): void {
  for (const document of documents) {
    const key = keyOf(projectId, document);
    if (files.some(({ path }) => path === document.path)) whenThere.delete(key);
    else if (!whenThere.has(key)) whenThere.set(key, latest.get(projectId) ?? []);
  }
  latest.set(projectId, files);
}

/** How the files lay when a document was last in its place. */
export const lastPlaces = (projectId: string, document: OpenFile): Files =>
  whenThere.get(keyOf(projectId, document)) ?? latest.get(projectId) ?? [];

/** Whether another text stands by now where a document was. */
export async function isReplaced(projectId: string, { path, content }: OpenFile): Promise<boolean> {
  const now = await bridge.readFile(projectId, path).catch(() => undefined);
  return now !== undefined && !isMostlyIn(content, now.content);
}

const titleOf = (text: string) => text.trim().split('\n', 1)[0]?.trim();

/**
 * A text that was copied before it is written anew keeps its title, whatever its author has written since. One that goes
 * to another place has another number there.
 */
export const isCopyOf = (text = '', other = ''): boolean => titleOf(text) === titleOf(other);

/** What a file says by now. */
export interface PresentText {
  readonly path: string;
  readonly content: string;
}

/**
 * Of several files that say the same as a document the one with its name is meant, or nobody can tell. What
 * another program puts aside as 第1章.txt.bak, no editor opens.
 */
export function placeOf({ path, content }: OpenFile, texts: readonly PresentText[]) {
  const others = texts.filter(
    (text) =>
      text.path !== path && isEditableTextPath(text.path) && isMostlyIn(content, text.content),
  );
  const same = others.filter((text) => text.content === content);
  const places = same.length > 0 ? same : others;
  const namesake = places.find((text) => baseName(text.path) === baseName(path));
  return (namesake ?? (places.length === 1 ? places[0] : undefined))?.path;
}

/** A file keeps its size and its time when it is moved. */
const isSame = (one?: ProjectFileEntry, other?: ProjectFileEntry): boolean =>
  one?.size !== undefined && one.size === other?.size && one.updatedAt === other.updatedAt;

/**
 * Where a document lies by now, should its file be gone or another have taken its place. An older copy that
 * says the same is no new place, and a file that was written anew is still the same one. An agent may have given it
 * another text as well.
 */
export async function findMoved(
  projectId: string,
  document: OpenFile,
  before: Files,
  files: Files,
  isRewritten = false,
): Promise<string | undefined> {
  const { path, content } = document;
  const known = new Map(before.map((file) => [file.path, file]));
  const isKnown = (file: ProjectFileEntry) => isSame(known.get(file.path), file);
  const now = files.find((file) => file.path === path);
  const isTaken = now && !isKnown(now) && before.some((file) => isSame(file, now));
  if (now && !isTaken) return undefined;
  const size = new TextEncoder().encode(content).length;
  // As long as nobody knows how the files lay, all would have to be read.
  const isOther = isRewritten && !now && before.length > 0;
  const isLikely = (file: ProjectFileEntry) =>
    file.size === size || (isOther && isEditableTextPath(file.path));
  const places = files.filter((file) => isLikely(file) && !isKnown(file));
  const texts = await Promise.all(places.map((place) => bridge.readFile(projectId, place.path)));
  return placeOf(document, texts);
}
