import { listOf } from '../../shared/jsonValues';
import type { ProjectFileChange, SkippedFileChange } from '../../shared/records/file';
import { takenBack } from '../../shared/takenBack';
import { bridge } from '../bridge/bridge';
import { track } from './analytics';
import type { ConversationStoreAccess } from './conversationState';
import { followChanges } from './documents/followChanges';
import { followMoves } from './documents/movedDocuments';
import { whileAgentWorks } from './documents/openDocument';
import { flushEdits } from './documents/saveDocument';
import { errorText } from './errorText';
import { allChangesOf, type FileChangeBatch, pathsOf } from './fileChanges';
import type { ThreadMessage } from './messages/threadMessage';
import { readJsonEntry, writeEntry } from './pageStorage';
import { useProjectSiteStore } from './projectSiteStore';
import type { UndoFacts } from './undoQuestion';
import { useWorkspaceStore } from './workspaceStore';

/** By their ids, the changes that do not stand any more, and what has become of them. */
export type RevertedChanges = ReadonlyMap<string, '已撤销' | '不在原处' | '后来移走'>;

/** What an author does with the changes that a reply has made. */
export interface FileChangeActions {
  reviewChangedFiles(changes: FileChangeBatch, focusPath?: string): void;
  revertChangedFiles(changes: FileChangeBatch, facts?: UndoFacts): Promise<void>;
  applyChangedFiles(changes: FileChangeBatch): Promise<void>;
  findRevertedChanges(changes: FileChangeBatch): Promise<RevertedChanges>;
}

/** The two ways of one road: what a reply changed is taken back, or put in again. */
const directions = {
  revert: {
    title: '撤销本次文件变更',
    question: async (changes: FileChangeBatch, facts?: UndoFacts) =>
      (await import('./undoQuestion')).undoQuestion(changes, facts),
    verb: '撤销',
    event: 'file_change_reverted',
  },
  apply: {
    title: '重新应用文件变更',
    question: async (changes: FileChangeBatch) =>
      `将尝试重新应用这条回复对 ${pathsOf(changes).length} 个文件的本地修改。若文件已在撤销后被改动，会自动跳过以避免覆盖新内容。`,
    verb: '重新应用',
    event: 'file_change_applied',
  },
} as const;

const LISTED_SKIPS = 3;

function outcomeText(verb: string, count: number, skipped: readonly SkippedFileChange[]): string {
  const sentence = `已${verb} ${count} 个文件。`;
  if (skipped.length === 0) return sentence;
  const listed = skipped
    .slice(0, LISTED_SKIPS)
    .map(({ path, reason }) => `${path}（${errorText(reason)}）`)
    .join('；');
  const more = skipped.length > LISTED_SKIPS ? '。' : '';
  return `${sentence}\n跳过 ${skipped.length} 个文件：${listed}${more}`;
}

const UNDONE_KEY = 'inkloom.undoneChanges';
const MOST_UNDONE = 2000;

/** The changes that the author took back. Where others have written to a file since, it cannot tell any more. */
const undone = new Set(listOf(readJsonEntry(UNDONE_KEY)));

function noteUndone(ids: readonly string[], isUndone: boolean): void {
  for (const id of ids) undone[isUndone ? 'add' : 'delete'](id);
  writeEntry(UNDONE_KEY, JSON.stringify([...undone].slice(-MOST_UNDONE)));
}

/** Where replies have written after the one with this change, as far as the author has not taken that back. */
function pathsWrittenLater(
  messages: readonly ThreadMessage[],
  change: ProjectFileChange | undefined,
): ReadonlySet<string> {
  const place = messages.findLastIndex(({ events }) =>
    allChangesOf(events).some(({ id }) => id === change?.id),
  );
  const later =
    place < 0 ? [] : messages.slice(place + 1).flatMap(({ events }) => allChangesOf(events));
  return new Set(later.filter(({ id }) => !undone.has(id)).map(({ path }) => path));
}

export function fileChangeActions({ get, set }: ConversationStoreAccess): FileChangeActions {
  const workspace = () => useWorkspaceStore.getState();

  const change = async (
    direction: keyof typeof directions,
    projectId: string,
    changes: FileChangeBatch,
    { others = [] }: UndoFacts = {},
  ) => {
    const { verb, event } = directions[direction];
    // The dialog that asked closes first; what is raised before that would go with it.
    const tell = (title: string, text: string) => setTimeout(() => get().showNotice(title, text));
    try {
      // What was typed a moment ago is in no file yet.
      await flushEdits();
      const isBack = direction === 'revert';
      const reverted = await actions.findRevertedChanges(others);
      // What its author has deleted or moved by hand holds nothing up.
      const standing = others.filter(({ id }) =>
        [undefined, '后来移走'].includes(reverted.get(id)),
      );
      // What becomes of the agent's words belongs to its work as well, and is no step that a key takes back.
      const { paths, skipped } = await whileAgentWorks(projectId, async () => {
        const result = isBack
          ? await bridge.revertFileChanges(projectId, changes, standing)
          : await bridge.applyFileChanges(projectId, changes);
        const done = changes.filter(({ id }) => result.changeIds.includes(id));
        noteUndone(result.changeIds, isBack);
        await followMoves(projectId, isBack ? done.map(takenBack) : done);
        await followChanges(projectId, pathsOf(done)).catch(() => {});
        return { paths: pathsOf(done), skipped: result.skipped };
      });
      workspace().bumpFileTreeRefresh();
      useProjectSiteStore.getState().noteChange(projectId);
      const text = outcomeText(verb, paths.length, skipped);
      if (skipped.length > 0 || paths.length === 0) {
        tell(`无法${verb}全部变更`, text);
        return;
      }
      track(event, { changeCount: paths.length, result: 'success' });
      tell(`${verb}完成`, text);
      await get()
        .refreshProjectData(projectId)
        .catch(() => {});
    } catch (error) {
      tell(`无法${verb}变更`, errorText(error));
    }
  };

  const ask =
    (direction: keyof typeof directions) => async (changes: FileChangeBatch, facts?: UndoFacts) => {
      const { selectedProject } = get();
      if (!selectedProject || changes.length === 0) return;
      const { title, question, verb } = directions[direction];
      const description = await question(changes, facts);
      set({
        dialogRequest: {
          kind: 'confirm',
          title,
          description,
          confirmText: verb,
          destructive: direction === 'revert',
          onConfirm: () => change(direction, selectedProject.id, changes, facts),
        },
      });
    };

  const actions: FileChangeActions = {
    reviewChangedFiles(changes, focusPath) {
      if (!get().selectedProject || changes.length === 0) return;
      get().openRightPanel();
      workspace().setFileReviewChanges(changes);
      workspace().setFileReviewFocusPath(focusPath ?? null);
      workspace().openRightPanelReviewTab();
    },
    revertChangedFiles: ask('revert'),
    applyChangedFiles: ask('apply'),
    async findRevertedChanges(changes) {
      const { selectedProject, messages } = get();
      if (!selectedProject || changes.length === 0) return new Map();
      // The texts and digests tell all that the diff does.
      const compared = changes.map(({ diff, ...change }) => {
        const { previousContent, previousHash, nextHash } = change;
        const isOld = (previousContent ?? previousHash ?? nextHash) === undefined;
        return isOld ? { diff, ...change } : change;
      });
      const found = await bridge
        .listRevertedChanges(selectedProject.id, compared)
        .catch((): string[] => []);
      const later = pathsWrittenLater(messages, changes[0]);
      const stateOf = ({ id, path, action }: ProjectFileChange) => {
        if (undone.has(id)) return '已撤销';
        if (!found.includes(id)) return undefined;
        // A new file that is gone may as well have been moved, or have another name.
        if (action === 'create') return later.has(path) ? '后来移走' : '不在原处';
        // Chapters that got new numbers twice may have their first ones again, and nobody took that back.
        return later.has(path) ? undefined : '已撤销';
      };
      return new Map(
        changes.flatMap((change) => {
          const state = stateOf(change);
          return state ? [[change.id, state]] : [];
        }),
      );
    },
  };
  return actions;
}
