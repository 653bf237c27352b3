import { conversationKey } from '../../shared/conversationKey';
import { sortConversations } from '../../shared/conversationOrder';
import type { ConversationRecord } from '../../shared/records/conversation';
import { bridge } from '../bridge/bridge';
import type { ListedProject, ProjectLocation } from '../bridge/projectOperations';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { recallComposers } from './documents/keptComposers';
import { followRenames } from './documents/movedDocuments';
import { moveOlderDrafts } from './documents/olderDrafts';
import { errorText } from './errorText';
import type { MessageRoad } from './messages/messageActions';
import { useSettingsStore } from './settingsStore';
import { toast } from './toastStore';
import { keepUnchanged } from './unchanged';
import { useWorkspaceStore } from './workspaceStore';

/** Keeps the lists of works, conversations and files true, however late an answer comes. */
export type ProjectListActions = Pick<
  SharedActions,
  'refreshProjects' | 'refreshAllConversations' | 'refreshProjectData' | 'refreshReferenceFiles'
>;

type Conversations = readonly ConversationRecord[];
type Works = readonly ListedProject[];

/** A late answer, without the works that were deleted since it was asked for, and with those begun. */
function withChangesSince(before: Works, now: Works, answer: Works): Works {
  const isIn = (works: Works) => (work: ListedProject) => works.some(({ id }) => id === work.id);
  const isNew = (work: ListedProject) => !isIn(before)(work);
  return [
    ...now.filter((work) => isNew(work) && !isIn(answer)(work)),
    ...answer.filter((work) => isNew(work) || isIn(now)(work)),
  ];
}

/** Turns to a work, at the first of its conversations. */
export function selectFirstConversation(
  { get, writeState }: ConversationStoreAccess,
  projectId: string,
): void {
  const conversations = get().projectConversations[projectId] ?? [];
  writeState({ conversations });
  useWorkspaceStore.getState().setSelection(projectId, conversations[0]?.id ?? null);
}

export function projectListActions(
  access: ConversationStoreAccess,
  { queue }: MessageRoad,
): ProjectListActions {
  const { get, set, writeState } = access;
  const workspace = () => useWorkspaceStore.getState();
  /** The service did not answer, and the author has heard so: every return to the window asks again. */
  let isCloudAway = false;
  /** How often the files were asked for, and which of the answers is shown. */
  let filesAsked = 0;
  let filesShown = 0;

  /** A list that cannot be read stays as it is known. */
  const readConversations = (projectId: string): Promise<Conversations> =>
    bridge
      .listConversations(projectId)
      .then(sortConversations, () => get().projectConversations[projectId] ?? []);

  /** The host's records do not tell of runs in progress. */
  const withRuns = (projectId: string, read: Conversations): Conversations => {
    const { runningRunTokens, messageQueue } = get();
    const scheduled = messageQueue.scheduled?.map((run) =>
      conversationKey(run.projectId, run.conversationId),
    );
    return read.map((conversation) => {
      const key = conversationKey(projectId, conversation.id);
      const isAtWork = key in runningRunTokens || scheduled?.includes(key);
      return isAtWork ? { ...conversation, status: 'running' } : conversation;
    });
  };

  /**
   * What was read, unless the store knows better by now: a conversation may have begun since, or a run
   * have ended.
   */
  const newest = (
    projectId: string,
    before: Conversations | undefined,
    read: Conversations | undefined,
  ): Conversations | undefined => {
    const known = get().projectConversations[projectId];
    return known === before && read ? keepUnchanged(known, withRuns(projectId, read)) : known;
  };

  const refreshConversations = async (projectIds: readonly string[]) => {
    const { projectConversations: before } = get();
    const lists = new Map(
      await Promise.all(projectIds.map(async (id) => [id, await readConversations(id)] as const)),
    );
    const projectConversations = Object.fromEntries(
      get().projects.flatMap(({ id }) => {
        const list = newest(id, before[id], lists.get(id));
        return list ? [[id, list]] : [];
      }),
    );
    const selected = projectConversations[workspace().selectedProjectId ?? ''];
    writeState({ projectConversations, ...(selected && { conversations: selected }) });
  };

  const knownIn = (location: ProjectLocation) =>
    get().projects.filter((project) => project.location === location);

  /** Lists the works, and reads what belongs to those that were just found. */
  const showProjects = async (projects: Works, found: Works) => {
    writeState({ projects: keepUnchanged(get().projects, projects) });
    // The queue may have been read first: its messages wait until their works are known.
    queue.startWaiting();
    const ids = found.map(({ id }) => id);
    await moveOlderDrafts(ids);
    const isSelected = projects.some(({ id }) => id === workspace().selectedProjectId);
    if (projects[0] && !isSelected) {
      // The author waits for this one, and for the others only when looking through the list.
      const first = [projects[0].id];
      await Promise.all([refreshConversations(first), recallComposers(first)]);
      selectFirstConversation(access, projects[0].id);
    }
    await recallComposers(ids);
    await refreshConversations(ids);
  };

  return {
    async refreshProjects() {
      set({ isLoadingProjects: true });
      try {
        const local = await bridge.listProjects();
        await showProjects([...local, ...knownIn('cloud')], local);
      } finally {
        set({ isLoadingProjects: false });
      }
      // The service may take its time, or never answer: nobody's own works wait for that.
      const before = knownIn('cloud');
      const answer = await bridge.listCloudProjects().catch((error) => {
        if (!isCloudAway) toast.error(`云项目加载失败：${errorText(error)}`);
        return null;
      });
      isCloudAway = answer === null;
      const now = knownIn('cloud');
      const cloud = answer ? withChangesSince(before, now, answer) : now;
      if (cloud.length > 0 || now.length > 0) {
        await showProjects([...knownIn('local'), ...cloud], cloud);
      }
    },

    refreshAllConversations: () => refreshConversations(get().projects.map(({ id }) => id)),

    async refreshProjectData(projectId) {
      const before = get().projectConversations[projectId];
      const [list] = await Promise.all([
        readConversations(projectId),
        get()
          .reloadSelectedProjectSkills()
          .catch(() => {}),
      ]);
      if (workspace().selectedProjectId !== projectId) return;
      const conversations = newest(projectId, before, list) ?? [];
      const { selectedConversationId } = workspace();
      writeState({
        conversations,
        projectConversations: { ...get().projectConversations, [projectId]: conversations },
      });
      const isGone =
        selectedConversationId !== null &&
        !conversations.some(({ id }) => id === selectedConversationId);
      if (isGone) workspace().setSelectedConversationId(conversations[0]?.id ?? null);
      void get().keepSkillsUpToDate(projectId);
    },

    async refreshReferenceFiles() {
      const projectId = workspace().selectedProjectId;
      if (!projectId) return;
      const { showHiddenDirectories } = useSettingsStore.getState();
      filesAsked += 1;
      const question = filesAsked;
      const referenceFiles = await bridge.listFiles(projectId, '', showHiddenDirectories, true);
      // A long list may come after one that was asked for later.
      if (workspace().selectedProjectId !== projectId || question < filesShown) return;
      filesShown = question;
      set({ referenceFiles });
      await followRenames(projectId, referenceFiles);
    },
  };
}
