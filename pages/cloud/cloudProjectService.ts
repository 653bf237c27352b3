/*
 * Carries out the host's project, conversation, file and goal operations by requests to the cloud
 * service. Ids are translated at this border: those that come in are resolved to the service's
 * own, and those of records that go out are wrapped with their owner by `cloudId`. Files,
 * messages, scenes and goals are read by way of a snapshot, while lists and changes have requests
 * of their own. The bridge in `cloudProjects` finds an operation by its name in the `operations`
 * table, so a name left out there is refused, whereas some entries here answer with an empty value
 * instead.
 */
import type { ConversationRecord } from '../../shared/records/conversation';
import type { ProjectFacts } from '../../shared/records/facts';
import type { GoalSummary } from '../../shared/records/goal';
import type { ProjectRecord, ProjectScene } from '../../shared/records/project';
import { defaultSceneDefinition } from '../../shared/scenes';
import {
  fileBlob,
  listRevision,
  readCloudFile,
  readDomain,
  readImage,
  readRecord,
} from './cloudFiles';
import { cloudId } from './cloudIds';
import { cloudConversationMessages } from './cloudMessages';
import type { CloudOperations } from './cloudProjects';
import { currentRevision } from './cloudRecords';
import { cloudRequest, requireCloudOwner } from './cloudRequests';
import { answerAskUserQuestion, cancelAgentRun, startAgentRun } from './cloudRuns';
import { projectPath, readSnapshot, resolveCloudId } from './cloudSnapshots';

interface CloudProject {
  readonly id: string;
  readonly name: string;
  readonly scene: ProjectScene;
  readonly createdAt?: string;
}

/**
 * `CloudProject` has no time of change, so `updatedAt` repeats `createdAt`. Both are empty where
 * the caller has no creation time to give, as after creating or renaming.
 */
const projectRecord = (
  owner: string,
  { id, name, scene, createdAt = '' }: CloudProject,
): ProjectRecord => ({
  id: cloudId(owner, id),
  name,
  description: '',
  scene,
  folderPath: '',
  createdAt,
  updatedAt: createdAt,
});

interface CloudConversation {
  readonly id: string;
  readonly name: string;
  readonly createdAt?: string;
  readonly updatedAt: string;
  readonly status?: string;
}

/**
 * Only known endings and a missing status count as idle. Whatever else the service may say, such
 * as `queued`, is shown as running.
 */
const statusOf = ({ status }: CloudConversation): ConversationRecord['status'] => {
  if (status === 'failed') return 'failed';
  return !status || status === 'succeeded' || status === 'cancelled' ? 'idle' : 'running';
};

/**
 * Hands back the owner along with the path, because callers that return records need it to wrap
 * the ids in the answer.
 */
const conversationsOf = async (projectId: string) => {
  const { owner, id } = await resolveCloudId(projectId);
  return { owner, path: `${projectPath(id)}/conversations` };
};

/**
 * Keeps the order of the ids given; if one of them cannot be resolved, the whole call fails and no
 * request follows.
 */
const serviceIds = (ids: readonly string[]) =>
  Promise.all(ids.map(async (id) => (await resolveCloudId(id)).id));

const readGoal = async (projectId: string, conversationId: string): Promise<GoalSummary | null> => {
  const { owner } = await resolveCloudId(projectId);
  const { goal } = await readSnapshot(projectId, conversationId);
  return goal ? { ...goal, id: cloudId(owner, goal.id) } : null;
};

/**
 * The action is fixed when the `operations` table is built; the function that remains has the
 * signature the host expects. The result is the goal as it was read beforehand, with the status
 * from the answer laid over it.
 */
const endGoal =
  (action: 'cancel' | 'complete') =>
  async (projectId: string, conversationId: string): Promise<GoalSummary | null> => {
    const goal = await readGoal(projectId, conversationId);
    if (!goal) return null;
    // `readGoal` has wrapped the id for the pages, so it must be resolved again before it can go
    // into the path.
    const { id } = await resolveCloudId(goal.id);
    const path = `/api/writing/goals/${encodeURIComponent(id)}/action`;
    const { status } = await cloudRequest<Pick<GoalSummary, 'status'>>(path, 'POST', { action });
    return { ...goal, status, completionPending: false };
  };

/**
 * The returned function is async, so the caller gets a rejected promise and not an exception at
 * the call itself.
 */
const refuse = (reason: string) => async () => {
  throw new Error(reason);
};

/** The host's operations, for works that live on the service. */
const operations: CloudOperations = {
  async listProjects() {
    // Comes before the request, so that a signed-out author is told to sign in and nothing is
    // sent.
    const owner = await requireCloudOwner();
    const { projects } = await cloudRequest<{ readonly projects: readonly CloudProject[] }>(
      '/api/writing/projects',
    );
    return projects.map((project) => projectRecord(owner, project));
  },
  async createProject({ name, scene = 'novel' }) {
    const owner = await requireCloudOwner();
    // The key is made anew at each call, so calling twice sends two different keys, even for the
    // same name.
    const request = { name, scene, key: crypto.randomUUID() };
    const { id } = await cloudRequest<CloudProject>('/api/writing/projects', 'POST', request);
    // Of the answer only the id is used; name and scene are taken from the project as the service
    // now holds it.
    const { project } = await readSnapshot(cloudId(owner, id));
    return projectRecord(owner, { id, name: project.name, scene: project.scene });
  },
  async renameProject(projectId, name) {
    const { owner, id } = await resolveCloudId(projectId);
    await cloudRequest(projectPath(id), 'PATCH', { name });
    // The record needs the scene, which the caller did not pass; the snapshot supplies it.
    const { project } = await readSnapshot(projectId);
    return projectRecord(owner, { id, name, scene: project.scene });
  },
  async deleteProject(projectId) {
    await cloudRequest(projectPath((await resolveCloudId(projectId)).id), 'DELETE');
  },

  async listConversations(projectId) {
    const { owner, path } = await conversationsOf(projectId);
    const { conversations } = await cloudRequest<{
      readonly conversations: readonly CloudConversation[];
    }>(path);
    return conversations.map((each) => ({
      id: cloudId(owner, each.id),
      projectId,
      title: each.name,
      createdAt: each.createdAt ?? each.updatedAt,
      updatedAt: each.updatedAt,
      status: statusOf(each),
    }));
  },
  async createConversation(projectId, input) {
    const { owner, path } = await conversationsOf(projectId);
    // `||` and not `??`: an empty title gets the default name too.
    const title = input?.title || '新对话';
    const request = { name: title, key: crypto.randomUUID() };
    const { id } = await cloudRequest<{ readonly id: string }>(path, 'POST', request);
    // The answer is read for its id alone, so both times come from this machine's clock until the
    // conversations are listed again.
    const createdAt = new Date().toISOString();
    return {
      id: cloudId(owner, id),
      projectId,
      title,
      createdAt,
      updatedAt: createdAt,
      status: 'idle',
    };
  },
  async readConversation(projectId, conversationId) {
    const { owner } = await resolveCloudId(projectId);
    return [...cloudConversationMessages(await readSnapshot(projectId, conversationId), owner)];
  },
  async renameConversation(projectId, conversationId, name) {
    const { path } = await conversationsOf(projectId);
    const [id] = await serviceIds([conversationId]);
    await cloudRequest(path, 'PATCH', { conversationId: id, name });
  },
  async deleteConversation(projectId, conversationId) {
    const { path } = await conversationsOf(projectId);
    const [id] = await serviceIds([conversationId]);
    await cloudRequest(path, 'DELETE', { conversationId: id });
  },

  // The wish to include hidden files is ignored: `listRevision` leaves them out in any case. A
  // project without a revision gives an empty list, whereas reading a file from it fails.
  async listFiles(projectId, folder = '', _includeHidden = false, recursive = false) {
    const revision = currentRevision(await readSnapshot(projectId));
    return listRevision(revision?.artifacts ?? [], folder, recursive);
  },
  readFile: async (projectId, path) => ({
    path,
    content: (await readCloudFile(projectId, path)) ?? '',
    updatedAt: '',
  }),
  readImageDataUrl: readImage,
  listProjectArtifacts: async () => [],
  getProjectScene: async (projectId) =>
    defaultSceneDefinition((await readSnapshot(projectId)).project.scene),
  getProjectFacts: (projectId) => readRecord<ProjectFacts>(projectId, 'facts'),
  getProjectDomain: async (projectId) => ({ domain: await readDomain(projectId), stale: false }),
  // Nothing is held here that could be refreshed: `getProjectDomain` goes through `readDomain` at
  // each call.
  refreshProjectDomain: async () => {},
  rescanProjectDomain: refuse('请通过云端对话更新项目档案'),
  recountProject: refuse('云项目由执行器发布档案，请通过对话更新'),
  getSkillConfig: async () => ({ localSkillPath: '' }),
  listSkills: async () => [],

  getActiveGoal: readGoal,
  cancelGoal: endGoal('cancel'),
  completeGoal: endGoal('complete'),
  startAgentRun,
  cancelAgentRun,
  answerAskUserQuestion,
};

/**
 * `operations` is what the bridge exposes by name; the other members go beyond the host's
 * interface and are reached through `cloudProjects`.
 */
export const cloudProjectService = {
  operations,
  readSnapshot,
  fileBlob,
  async deleteConversations(projectId: string, conversationIds: readonly string[]) {
    // With nothing chosen, no request is sent. Otherwise one request names all the conversations,
    // under the path of the one project given.
    if (conversationIds.length === 0) return;
    const { path } = await conversationsOf(projectId);
    await cloudRequest(path, 'DELETE', { conversationIds: await serviceIds(conversationIds) });
  },
};

export type CloudProjectService = typeof cloudProjectService;
