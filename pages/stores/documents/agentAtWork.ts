import { joinTexts } from '../../../shared/joinTexts';
import type { ProjectFileContent } from '../../../shared/records/file';
import { trimmedLines } from '../../../shared/textLikeness';
import { bridge } from '../../bridge/bridge';

/** What the author wrote, and the text that it began with. */
export interface OwnWords {
  readonly startedFrom: string;
  readonly text: string;
}

/**
 * What the author has saved of each document since agents began to work on a project. They may write
 * over it with a text that they made before. The host keeps it as well: no end is sure to come.
 */
interface Watch {
  agents: number;
  readonly saves: Map<string, OwnWords>;
  /** Where the author has settled for the text on disk. */
  readonly settled: Set<string>;
}

const watches = new Map<string, Watch>();

export function agentBegins(projectId: string): () => void {
  const watch = watches.get(projectId) ?? { agents: 0, saves: new Map(), settled: new Set() };
  watches.set(projectId, watch);
  watch.agents += 1;
  return () => {
    watch.agents -= 1;
    if (watch.agents > 0) return;
    for (const path of watch.saves.keys()) forgetSaves(projectId, path);
    watches.delete(projectId);
  };
}

export const hasAgent = (projectId: string): boolean => watches.has(projectId);

/** All runs that the host carries out now, also those that another page or a rule has begun. */
export async function runsAtWork() {
  const { messages, scheduled = [] } = await bridge.conversationQueueCommand({ type: 'list' });
  const running = messages.flatMap(({ status, input }) => (status === 'running' ? input : []));
  return [...running, ...scheduled];
}

/** Takes up what was saved before this agent began, or beside one whose end a crash has hidden. */
export async function recallSaves(projectId: string): Promise<void> {
  const { saves, settled } = watches.get(projectId) ?? {};
  for (const { name, startedFrom = '', text } of await bridge.readDrafts(projectId, 'saved')) {
    if (!saves?.has(name) && !settled?.has(name)) saves?.set(name, { startedFrom, text });
  }
}

/** The text without its author's words, as it is since others have written there. */
export const withoutOwn = ({ startedFrom, text }: OwnWords, now: string): string =>
  joinTexts(text, startedFrom, now) ?? startedFrom;

export async function noteSave(projectId: string, path: string, saved: OwnWords): Promise<void> {
  const { saves, settled } = watches.get(projectId) ?? {};
  if (!saves) return;
  const last = saves.get(path);
  const startedFrom = last ? withoutOwn(last, saved.startedFrom) : saved.startedFrom;
  const own = { startedFrom, text: saved.text };
  saves.set(path, own);
  settled?.delete(path);
  await bridge.keepDraft(projectId, { kind: 'saved', name: path, ...own }).catch(() => {});
}

/** The author has settled for the text on disk. */
export function forgetSaves(projectId: string, path: string): void {
  const watch = watches.get(projectId);
  if (!watch?.saves.delete(path)) return;
  watch.settled.add(path);
  bridge.forgetDraft(projectId, 'saved', path).catch(() => {});
}

/** The author's words go along with the documents that an agent has moved. Answers where they went. */
export function moveSaves(
  projectId: string,
  placeNow: (path: string, own: OwnWords) => string | undefined,
): ReadonlyMap<string, string> {
  const saves = watches.get(projectId)?.saves ?? new Map<string, OwnWords>();
  const moved = [...saves].flatMap(([path, own]) => {
    const to = placeNow(path, own);
    return to ? [{ path, to, own }] : [];
  });
  for (const { path } of moved) forgetSaves(projectId, path);
  for (const { to, own } of moved) {
    saves.set(to, own);
    bridge.keepDraft(projectId, { kind: 'saved', name: to, ...own }).catch(() => {});
  }
  return new Map(moved.map(({ path, to }) => [path, to]));
}

/** Only the host remembers them from now on. */
export const leaveSaves = (projectId: string, path: string): void =>
  void watches.get(projectId)?.saves.delete(path);

export const pathsSavedMeanwhile = (projectId: string): readonly string[] => [
  ...(watches.get(projectId)?.saves.keys() ?? []),
];

const linesOf = (text: string) => new Set(trimmedLines(text));

/**
 * What the author saved of a document while the agent worked, if its present text lacks a line of it, or has one again
 * that they have deleted.
 */
export function overwrittenWords(
  projectId: string,
  {
    path,
    content,
    lacksSaved = true,
    writtenFrom,
  }: Pick<ProjectFileContent, 'path' | 'content' | 'lacksSaved' | 'writtenFrom'>,
): OwnWords | undefined {
  const own = watches.get(projectId)?.saves.get(path);
  if (!own || !lacksSaved) return undefined;
  const startedFrom = writtenFrom ?? own.startedFrom;
  const [before, saved, now] = [linesOf(startedFrom), linesOf(own.text), linesOf(content)];
  const isLost = (line: string) => !before.has(line) && !content.includes(line);
  const isBack = (line: string) => !saved.has(line) && now.has(line);
  // A mere deletion is no reason to ask whose text should stay.
  const hasPlace = () => joinTexts(startedFrom, own.text, content) !== undefined;
  const isOther = [...saved].some(isLost) || ([...before].some(isBack) && hasPlace());
  return isOther ? { ...own, startedFrom } : undefined;
}
