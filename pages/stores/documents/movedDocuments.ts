import { joinParts, joinTexts } from '../../../shared/joinTexts';
import type { ProjectFileChange, ProjectFileEntry } from '../../../shared/records/file';
import { isMostlyIn } from '../../../shared/textLikeness';
import { bridge } from '../../bridge/bridge';
import {
  type Draft,
  hasUnsavedDraft,
  type MovedDocument,
  type OpenFile,
  openedAs,
} from '../rightPanelTabs';
import { useWorkspaceStore } from '../workspaceStore';
import {
  forgetSaves,
  hasAgent,
  moveSaves,
  type OwnWords,
  overwrittenWords,
  pathsSavedMeanwhile,
} from './agentAtWork';
import { draftOf, forgetMoved, keepDraft } from './keptDrafts';
import { isBeingLeft } from './leaveDocument';
import { drafts, leftDrafts, typedDraft } from './openDocument';
import { saveDraft } from './saveDraft';
import { collectTyping } from './typing';
import {
  findMoved,
  isCopyOf,
  lastPlaces,
  type PresentText,
  placeOf,
  rememberPlaces,
} from './whereabouts';

type Change = Pick<ProjectFileChange, 'action' | 'path' | 'previousContent' | 'nextContent'>;

const workspace = () => useWorkspaceStore.getState();

/** What is being saved stays out of the way. */
const waitingDrafts = async (projectId: string): Promise<readonly Draft[]> =>
  (await leftDrafts(projectId)).filter(
    ({ selectedFile: file }) => file && !isBeingLeft(projectId, file),
  );

const filesOf = (some: readonly Draft[]): readonly OpenFile[] =>
  some.flatMap(({ selectedFile }) => selectedFile ?? []);

/**
 * The moves that bring no two texts of the author's together. Of two, the one that lost its file waits where
 * it is until its author puts it back.
 */
function withoutClashes(
  wanted: readonly MovedDocument[],
  all: readonly Draft[],
): readonly MovedDocument[] {
  const isTyped = ({ file }: MovedDocument) => {
    const draft = draftOf(file, all);
    return draft !== undefined && hasUnsavedDraft(draft);
  };
  const isFree = (move: MovedDocument) => {
    const { file, to } = move;
    const isFirst = wanted.find((other) => other.to === to && isTyped(other)) === move;
    if (isTyped(move) && !isFirst) return false;
    const there = all.find((draft) => draft.selectedFile?.path === to && hasUnsavedDraft(draft));
    const isLeaving = wanted.some((other) => other.file.path === to);
    return !there || isLeaving || (!isTyped(move) && there.selectedFile?.content === file.content);
  };
  const free = wanted.filter(isFree);
  // One that has to stay may be in the way of the next.
  return free.length === wanted.length ? wanted : withoutClashes(free, all);
}

/**
 * Documents that were moved stay open, with all that is typed into them: saved where they were, they would
 * come to stand in the work twice, or in the place of others.
 */
export async function moveAll(
  projectId: string,
  found: readonly (readonly [OpenFile, string | undefined])[],
): Promise<void> {
  if (found.every(([, to]) => to === undefined)) return;
  const left = await waitingDrafts(projectId);
  collectTyping();
  const all = [...drafts(), ...left];
  // Another look may have followed them while this one went on.
  const wanted = found.flatMap(([file, to]) => (to && draftOf(file, all) ? [{ file, to }] : []));
  const moves = withoutClashes(wanted, all);
  workspace().moveDocuments(moves);
  // A tab that comes to where words wait for its document shows them, or its next ones would replace them.
  const waiting = left.map((draft) => {
    const move = moves.find(({ file }) => draftOf(file, [draft]));
    return move ? { ...draft, selectedFile: { ...move.file, path: move.to } } : draft;
  });
  for (const { file, to } of moves) {
    const open = typedDraft(to) ?? draftOf({ ...file, path: to }, [...waiting, ...drafts()]);
    // What was open at this place until now says something else.
    if (open?.selectedFile) workspace().reloadOpenFile(open.selectedFile, open.draftFileContent);
  }
  // What stays is of no file any more, and the agent's work is done all the same.
  for (const { file } of moves) await forgetMoved(projectId, file).catch(() => {});
  for (const { file, to } of moves) {
    const draft = typedDraft(to) ?? draftOf({ ...file, path: to }, waiting);
    if (draft) await keepDraft(projectId, draft).catch(() => {});
  }
}

const textsOf = (changes: readonly Change[]): readonly PresentText[] =>
  changes.flatMap(({ path, nextContent: content }) =>
    content === undefined ? [] : { path, content },
  );

/** Whether another text stands in a file now: what was there before is gone from it, if there was anything. */
const isOther = (file: Change) => !isMostlyIn(file.previousContent, file.nextContent);

/**
 * The other file in which a document goes on, known again by most of what it `shows`. Where the agent has
 *
 *   deleted 1.md, or put another chapter there    it is the file that says now what 1.md said
 *   written 1.md anew, and put a copy beside it   there is none
 *   divided 1.md                                  it is the part in which its author's own words have their place
 */
function placeNow(path: string, shows: string, own: OwnWords, changes: readonly Change[]) {
  const change = changes.findLast((one) => one.path === path);
  // Of a divided chapter, its author may write in what is left there, however little that is.
  const isWrittenIn =
    own.text !== own.startedFrom && partsOf(path, own.startedFrom, textsOf(changes)).length > 0;
  const isLeft = isMostlyIn(shows, change?.nextContent);
  if (isWrittenIn || isLeft || !isAway(path, changes)) return partWith(path, own, textsOf(changes));
  // One that its author has not looked at for a while shows what it said then. Another may stand there by now.
  const before = change?.previousContent ?? '';
  const document = { path, content: isMostlyIn(shows, before) ? before : shows };
  const taken = changes.filter((one) => one.action === 'modify' && isOther(one));
  // It goes on where it has another number, not in a copy that was put aside before.
  const renumbered = changes.filter((one) => !isCopyOf(one.nextContent, document.content));
  const places = [taken, renumbered, changes].map((some) => placeOf(document, textsOf(some)));
  return places.find((place) => place !== undefined);
}

/** Whether a document has gone from its file: another one has come there, or it has a new place itself. */
function isAway(path: string, changes: readonly Change[]): boolean {
  const own = changes.findLast((change) => change.path === path);
  if (own?.action !== 'modify' || !isOther(own)) return own?.action === 'delete';
  const { previousContent: before, nextContent: now } = own;
  const hasComeHere = (other: Change) =>
    other.path !== path && isMostlyIn(other.previousContent, now);
  const isCopy = (other: Change) =>
    other.action === 'create' && isCopyOf(other.nextContent, before);
  const hasItNow = (other: Change) => isOther(other) && isMostlyIn(before, other.nextContent);
  return changes.some((other) => hasComeHere(other) || (hasItNow(other) && !isCopy(other)));
}

/** The files into which a chapter was divided, first what is left of it; none where it still is one. A copy is no part. */
function partsOf(path: string, before: string, texts: readonly PresentText[]) {
  const isPart = ({ content }: PresentText) => isMostlyIn(content, before);
  const rest = texts.find((part) => part.path === path);
  if (!rest || !isPart(rest)) return [];
  const isCopy = ({ content }: PresentText) => isMostlyIn(rest.content, content);
  const others = texts.filter((part) => isPart(part) && !isCopy(part));
  return others.length > 0 ? [rest, ...others] : [];
}

/** The other part of a divided chapter, if its author's own words have their place there alone. */
function partWith(path: string, { startedFrom, text }: OwnWords, texts: readonly PresentText[]) {
  const hasPlace = (part: PresentText) => joinTexts(startedFrom, text, part.content) !== undefined;
  const [rest, ...others] = partsOf(path, startedFrom, texts);
  return rest && !hasPlace(rest) ? others.find(hasPlace)?.path : undefined;
}

/** All that stands where a document has gone to that has left its file, or was divided; nothing for any other. */
function textNow(path: string, changes: readonly Change[]): string {
  const before = changes.findLast((change) => change.path === path)?.previousContent ?? '';
  const texts = textsOf(changes);
  const places = isAway(path, changes) ? texts : partsOf(path, before, texts);
  return places.map(({ content }) => content).join('\n');
}

/** Where a chapter was divided and its author has typed into several parts, each takes what has its place there. */
async function divideTyped(projectId: string, draft: Draft, changes: readonly Change[]) {
  const { selectedFile: file, draftFileContent: text } = draft;
  if (!file || !hasUnsavedDraft(draft)) return;
  const [rest, ...others] = partsOf(file.path, file.content, textsOf(changes));
  const isWhole = ({ content }: PresentText) =>
    joinTexts(file.content, text, content) !== undefined;
  if (!rest || [rest, ...others].some(isWhole)) return;
  const contents = [rest, ...others].map(({ content }) => content);
  const [own, ...more] = joinParts(file.content, text, contents) ?? [];
  if (own === undefined) return;
  const saving = others.map((part, index) =>
    saveDraft(projectId, { selectedFile: part, draftFileContent: more[index] ?? part.content }),
  );
  const outcomes = await Promise.all(saving);
  if (outcomes.some(({ kind }) => kind === 'changed on disk')) return;
  workspace().reloadOpenFile({ ...file, content: rest.content }, own);
}

/** Follows what the agent has moved, or an undo of its work. */
export async function followMoves(projectId: string, changes: readonly Change[]): Promise<void> {
  const saved = pathsSavedMeanwhile(projectId);
  // What the author saved meanwhile went along: offered back anywhere, it would stand there twice.
  const there = saved.filter((path) => {
    const content = textNow(path, changes);
    return content && !overwrittenWords(projectId, { path, content });
  });
  const saves = moveSaves(projectId, (path, own) => placeNow(path, own.text, own, changes));
  for (const path of there) forgetSaves(projectId, saves.get(path) ?? path);
  if (workspace().selectedProjectId !== projectId) return;
  collectTyping();
  for (const draft of drafts()) await divideTyped(projectId, draft, changes).catch(() => {});
  const documents = [...drafts(), ...(await waitingDrafts(projectId))];
  const found = documents.flatMap((draft) => {
    const { selectedFile: file, draftFileContent: text } = draft;
    if (!file) return [];
    // Where its author has saved words that may yet be asked about, it stays with them.
    if (!hasUnsavedDraft(draft) && saved.includes(file.path)) {
      return [[file, saves.get(file.path)] as const];
    }
    const own = { startedFrom: file.content, text };
    return [[file, placeNow(file.path, file.content, own, changes)] as const];
  });
  await moveAll(projectId, found);
}

/** By the files to which agents have moved documents, what these said then. */
const movedWith = new Map<string, string>();

/**
 * A document that its agent had only put aside goes on where it was. What its author has typed meanwhile belongs there as
 * well.
 */
async function bringHome(projectId: string, file: OpenFile, files: readonly ProjectFileEntry[]) {
  const [home, key] = [openedAs(file), `${projectId}:${file.path}`];
  if (home === file.path || !files.some(({ path }) => path === home)) return false;
  const there = await bridge.readFile(projectId, home).catch(() => undefined);
  if (!isMostlyIn(file.content, there?.content)) return false;
  await moveAll(projectId, [[file, home]]);
  const content = movedWith.get(key);
  movedWith.delete(key);
  const tab = drafts().find(({ selectedFile }) => selectedFile?.path === home);
  if (tab?.selectedFile && content !== undefined) {
    workspace().reloadOpenFile({ ...tab.selectedFile, content }, tab.draftFileContent);
  }
  return true;
}

/** Authors rename and move their chapters in other programs, with these open here. */
export async function followRenames(
  projectId: string,
  files: readonly ProjectFileEntry[],
): Promise<void> {
  // The work is away with its disk, and comes back as it was.
  if (files.length === 0) return;
  const documents = filesOf([...drafts(), ...(await waitingDrafts(projectId))]);
  const isAgents = hasAgent(projectId);
  const find = async (file: OpenFile) => {
    if (isAgents && (await bringHome(projectId, file, files))) return [file, undefined] as const;
    const to = findMoved(projectId, file, lastPlaces(projectId, file), files, isAgents);
    return [file, await to.catch(() => undefined)] as const;
  };
  const moved = await Promise.all(documents.map(find));
  for (const [file, to] of moved) {
    if (isAgents && to) movedWith.set(`${projectId}:${to}`, file.content);
  }
  await moveAll(projectId, moved);
  rememberPlaces(projectId, filesOf(drafts()), files);
}
