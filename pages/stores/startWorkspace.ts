import { conversationKey } from '../../shared/conversationKey';
import { inTurn } from '../../shared/inTurn';
import { isCloudId } from '../../shared/isCloudId';
import type { AgentRuntimeStatus } from '../../shared/records/agentRuntime';
import type { ExpertRecord } from '../../shared/records/expert';
import { bridge } from '../bridge/bridge';
import { useCloudErrorStore } from '../cloud/cloudErrorStore';
import { projectCapabilities } from '../cloud/cloudIds';
import { signedInUserId, useAuthStore } from './authStore';
import {
  DEFAULT_CONVERSATION_MODE,
  FREE_MODE,
  isDeletedExpert,
  isLocalExpert,
} from './conversationModes';
import { offerLeftWords } from './documents/openDocument';
import { errorText } from './errorText';
import { currentPlace, leaveCloudWork, returnToCloudWork } from './leftCloudWork';
import type { MessageRoad } from './messages/messageActions';
import { loadModelGateway } from './modelGatewayStore';
import { useProjectSiteStore } from './projectSiteStore';
import { atTypingPause } from './quietMoment';
import { hasServiceExperts, readExperts } from './readExperts';
import { useSettingsStore } from './settingsStore';
import { onWindowReturn } from './staleness';
import { useWorkspaceStore, type WorkspaceStore } from './workspaceStore';

const REFRESH_SPACING = 30_000;

/** What fails here leaves things as they were, and is tried again at the next occasion. */
const ignored = () => {};

/** Loads what the workspace begins with, and connects it to all that changes it from outside. */
export function startWorkspace(road: MessageRoad): void {
  const { get, set, queue } = road;
  const refreshQueue = () => void queue.refreshMessageQueue().catch(ignored);
  // One after the other: whoever is found to be signed in while the works are read adds to them.
  const refreshProjects = () => inTurn('projects', () => get().refreshProjects()).catch(ignored);

  bridge.onConversationQueueChange(refreshQueue);
  bridge.onAgentRunEvent(road.onRunEvent);
  followAccount(road, refreshQueue, refreshProjects);
  followSelection(road);
  followCloud(road);
  followSettings(road);
  followArchive();
  // Another program may have changed the works while the window was away.
  onWindowReturn(() => {
    if (signedInUserId()) void refreshProjects();
    if (!hasServiceExperts(get().experts)) void loadExperts(road).catch(ignored);
  }, REFRESH_SPACING);

  refreshQueue();
  void refreshProjects();
  void loadExperts(road).catch(ignored);
  void loadModelGateway().catch(ignored);
  const reloadSkills = () => get().reloadSelectedProjectSkills().catch(ignored);
  // What is installed shows at once, what else there is when the community's service has answered.
  void reloadSkills();
  void bridge.refreshCommunityCatalog(false).then(reloadSkills, ignored);
  bridge
    .ensureOpenClawRuntime()
    .catch(
      (error): AgentRuntimeStatus => ({
        phase: 'unavailable',
        error: errorText(error),
        embedded: { exists: false },
        update: { enabled: false },
      }),
    )
    .then((runtimeStatus) => set({ runtimeStatus }));
}

/** Also while no tab shows the archive: whoever saw it being put in order has to learn of the end. */
function followArchive(): void {
  const site = () => useProjectSiteStore.getState();
  bridge.onProjectDomainUpdated(({ projectId }) => {
    // The next update brings what this one could not.
    site().applyDomainUpdated(projectId).catch(ignored);
  });
  bridge.onProjectDomainRefreshing(({ projectId, refreshing }) =>
    site().applyDomainRefreshing(projectId, refreshing),
  );
}

function followAccount(
  road: MessageRoad,
  refreshQueue: () => void,
  refreshProjects: () => Promise<void>,
): void {
  const { get, pauseReasons } = road;
  let userId = signedInUserId();
  let stopWaiting = () => {};
  const changeCloudWorks = () => {
    const place = currentPlace();
    forgetCloudWorks(road);
    const listed = refreshProjects();
    if (isCloudId(place.projectId ?? '')) leaveCloudWork(place, listed);
    void listed.then(() => returnToCloudWork(get().projects));
  };
  useAuthStore.subscribe(({ state }, before) => {
    if (state === before.state) return;
    if (signedInUserId() !== userId) {
      userId = signedInUserId();
      pauseReasons.clear();
      forgetCloudRuns(road);
      // A session may end in the middle of a sentence: the window turns to another work after it.
      stopWaiting();
      stopWaiting = atTypingPause(changeCloudWorks);
    }
    if (before.state.status !== 'signed-in' && state.status === 'signed-in') {
      // Whoever was signed in at the start has chosen where to work: only what was cut off comes then.
      const isAtStart = before.state.status !== 'signing-in';
      void import('./cloudImport').then(({ bringCloudWorks }) => bringCloudWorks(road, isAtStart));
    }
    refreshQueue();
    void get().refreshExpertPins();
  });
}

const withoutCloud = <T>(byKey: Readonly<Record<string, T>>): Readonly<Record<string, T>> =>
  Object.fromEntries(Object.entries(byKey).filter(([key]) => !isCloudId(key)));

/** They go on, but nothing of them arrives here any more. */
function forgetCloudRuns({ get, writeState, presentation }: MessageRoad): void {
  const { runningRunTokens } = get();
  for (const key of Object.keys(runningRunTokens).filter(isCloudId)) {
    presentation.clearRunStreamState(key);
  }
  writeState({ runningRunTokens: withoutCloud(runningRunTokens) });
}

/** They belong to whoever was signed in before. */
function forgetCloudWorks({ get, writeState }: MessageRoad): void {
  const state = get();
  useCloudErrorStore.setState({ error: null });
  if (isCloudId(useWorkspaceStore.getState().selectedProjectId ?? '')) {
    useWorkspaceStore.getState().setSelection(null, null);
    useProjectSiteStore.getState().resetProjectSite();
  }
  writeState({
    projects: state.projects.filter(({ id }) => !isCloudId(id)),
    projectConversations: withoutCloud(state.projectConversations),
    conversationMessagesByKey: withoutCloud(state.conversationMessagesByKey),
  });
}

/** Whoever has no works in the cloud never loads what follows them. */
function followCloud(road: MessageRoad): void {
  const stopWaiting = useWorkspaceStore.subscribe(({ selectedProjectId }) => {
    if (!isCloudId(selectedProjectId ?? '')) return;
    stopWaiting();
    void import('./messages/cloudConversation').then(({ followCloudConversation }) =>
      followCloudConversation(road),
    );
  });
}

async function loadExperts({ get, set }: MessageRoad): Promise<void> {
  const experts = await readExperts();
  set({ experts });
  void get().refreshExpertPins();
  leaveDeletedExpert(experts);
}

/** A conversation that has begun asks for another expert; a new one simply begins without the old. */
function leaveDeletedExpert(experts: readonly ExpertRecord[]): void {
  const { selectedConversationId, conversationMode, setConversationMode } =
    useWorkspaceStore.getState();
  if (selectedConversationId === null && isDeletedExpert(conversationMode, experts)) {
    setConversationMode(DEFAULT_CONVERSATION_MODE);
  }
}

const keyOf = ({ selectedProjectId, selectedConversationId }: WorkspaceStore) =>
  selectedProjectId && conversationKey(selectedProjectId, selectedConversationId);

/** What is shown is read when it is selected, and keeps its place when it is left. */
function followSelection({ get, set, writeState, threads, scroll, queue }: MessageRoad): void {
  const loadThread = async (key: string, projectId: string, conversationId: string | null) => {
    if (threads.messagesOf(key)) return;
    if (conversationId === null) {
      threads.setMessages(key, []);
      return;
    }
    const messages = await bridge.readConversation(projectId, conversationId);
    // A run that has begun meanwhile writes the thread itself.
    if (threads.messagesOf(key) && threads.runTokenOf(key)) return;
    set({ pendingScrollRestoreKey: threads.isSelected(projectId, conversationId) ? key : null });
    threads.setMessages(key, messages);
    queue.showInterrupted();
  };

  const refreshReferenceFiles = () => void get().refreshReferenceFiles().catch(ignored);

  useWorkspaceStore.subscribe((selection, before) => {
    const key = keyOf(selection);
    const { selectedProjectId: projectId, selectedConversationId: conversationId } = selection;
    const hasOtherProject = projectId !== before.selectedProjectId;
    if (key !== keyOf(before)) {
      const keyBefore = keyOf(before);
      if (keyBefore) scroll.refreshSavedThreadScrollPosition(keyBefore);
      set({ pendingScrollRestoreKey: key });
      if (key) {
        threads.markRead(key);
        threads.noteShown(key);
      }
      writeState({});
      if (key && projectId) {
        loadThread(key, projectId, conversationId)
          .catch((error) => {
            set({ pendingScrollRestoreKey: null });
            get().showNotice('读取对话失败', errorText(error));
          })
          // The author waits for the thread; what belongs to the work may come after it.
          .then(() => {
            if (!hasOtherProject) return;
            void get().refreshProjectData(projectId).catch(ignored);
            refreshReferenceFiles();
          });
      }
    }
    if (hasOtherProject) set({ referenceFiles: [] });
    const isFarAway = projectId !== null && !projectCapabilities(projectId).localSkills;
    if (hasOtherProject && isFarAway && isLocalExpert(selection.conversationMode)) {
      // The service does not know the author's own experts.
      selection.setConversationMode(FREE_MODE);
    }
    leaveDeletedExpert(get().experts);
    if (projectId && hasOtherProject) void offerLeftWords(projectId).catch(ignored);
    // Whatever shows the tree anew may have brought files or taken them away.
    if (selection.fileTreeRefreshToken !== before.fileTreeRefreshToken) refreshReferenceFiles();
  });
}

const isHidden = (folder: string) => folder.split('/').some((part) => part.startsWith('.'));

function followSettings({ get, queue }: MessageRoad): void {
  useSettingsStore.subscribe((settings, before) => {
    const hasOtherModel =
      settings.selectedModel !== before.selectedModel ||
      settings.selectedWritingModel !== before.selectedWritingModel ||
      settings.selectedImageModel !== before.selectedImageModel;
    if (hasOtherModel) void queue.syncQueuedModels();

    if (settings.showHiddenDirectories === before.showHiddenDirectories) return;
    const workspace = useWorkspaceStore.getState();
    if (!settings.showHiddenDirectories && isHidden(workspace.fileDirectory)) {
      workspace.setFileDirectory('');
    }
    void get().refreshReferenceFiles().catch(ignored);
  });
}
