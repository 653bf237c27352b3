import { conversationKey } from '../../../shared/conversationKey';
import { isCloudId } from '../../../shared/isCloudId';
import { cloudId, parseCloudId } from '../../cloud/cloudIds';
import { cloudConversationMessages } from '../../cloud/cloudMessages';
import { cloudProjects } from '../../cloud/cloudProjects';
import { type CloudProjectSnapshot, currentRevision } from '../../cloud/cloudRecords';
import { followDisk } from '../documents/openDocument';
import { useProjectSiteStore } from '../projectSiteStore';
import { useWorkspaceStore } from '../workspaceStore';
import { takeFoundMessage } from './lostMessages';
import type { MessageRoad } from './messageActions';

const POLL_MS = 3000;
/** Between two looks while nothing is at work. */
const REST_MS = 12_000;

/**
 * Keeps the open conversation of a cloud project as the service has it: its runs go on without this
 * window, and may have been started in another one.
 */
export function followCloudConversation({ get, threads, presentation }: MessageRoad): void {
  let isAsking = false;
  let keyBefore = '';
  let wasOwnRun = false;
  let restsUntil = 0;
  let revisionBefore: string | undefined;
  /** The run that was found at work, and where. */
  let found: { readonly key: string; readonly runId: string } | undefined;

  const followRun = (key: string, runId: string | undefined) => {
    if (found && threads.runTokenOf(found.key) === found.runId && found.runId !== runId) {
      threads.setRunToken(found.key);
    }
    found = runId ? { key, runId } : undefined;
    if (runId && threads.runTokenOf(key) !== runId) threads.setRunToken(key, runId);
  };

  /** What stands in the work: its agent writes there all night, and nobody else. */
  const showFiles = (projectId: string, snapshot: CloudProjectSnapshot) => {
    const revision = `${projectId}:${currentRevision(snapshot)?.id}`;
    if (revision === revisionBefore) return;
    revisionBefore = revision;
    useWorkspaceStore.getState().bumpFileTreeRefresh();
    followDisk().catch(() => {});
    void get().refreshProjectData(projectId);
    const site = useProjectSiteStore.getState();
    if (site.projectId === projectId) void site.reloadProjectSite();
  };

  const show = (key: string, projectId: string, snapshot: CloudProjectSnapshot) => {
    const { owner } = parseCloudId(projectId);
    const { projectActiveRun: active, pendingAsk, runs } = snapshot;
    const activeId = runs.some((run) => run.id === active?.id) ? active?.id : undefined;
    const messages = cloudConversationMessages(snapshot, owner);
    takeFoundMessage(key, runs);
    if (JSON.stringify(messages) !== JSON.stringify(threads.messagesOf(key))) {
      threads.setMessages(key, messages);
    }
    const hasEnded = found !== undefined && !activeId;
    followRun(key, activeId && cloudId(owner, activeId));
    threads.setAskUserPending(key, activeId !== undefined && pendingAsk?.runId === activeId);
    restsUntil = activeId ? 0 : Date.now() + REST_MS;
    if (hasEnded) revisionBefore = undefined;
    showFiles(projectId, snapshot);
  };

  const look = async () => {
    const { selectedProjectId: projectId, selectedConversationId: id } =
      useWorkspaceStore.getState();
    if (!projectId || !id || !isCloudId(projectId) || document.hidden) return;
    const key = conversationKey(projectId, id);
    if (key !== keyBefore) {
      restsUntil = 0;
      revisionBefore = undefined;
    }
    keyBefore = key;
    const isOwnRun = () => {
      const token = threads.runTokenOf(key);
      return token !== undefined && token !== found?.runId;
    };
    if (wasOwnRun !== isOwnRun()) restsUntil = 0;
    wasOwnRun = isOwnRun();
    if (Date.now() < restsUntil || (!wasOwnRun && presentation.hasPendingTypewriter(key))) return;
    const snapshot = await cloudProjects.readSnapshot(projectId, id);
    if (!threads.isSelected(projectId, id)) return;
    if (!isOwnRun()) return show(key, projectId, snapshot);
    // Whoever has begun it tells its steps, and not what stands in the files.
    restsUntil = Date.now() + REST_MS;
    showFiles(projectId, snapshot);
  };

  setInterval(() => {
    if (isAsking) return;
    isAsking = true;
    // What fails is asked again the next time; the header tells of it.
    look()
      .catch(() => {})
      .finally(() => {
        isAsking = false;
      });
  }, POLL_MS);
}
