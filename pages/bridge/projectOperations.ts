import { isCloudId } from '../../shared/isCloudId';
import { baseName } from '../../shared/paths';
import type { FileNews, FolderListing } from '../../shared/records/file';
import type { CreateProjectInput, ProjectRecord } from '../../shared/records/project';
import { defaultSceneDefinition } from '../../shared/scenes';
import { cloudProjectBridge, cloudProjects } from '../cloud/cloudProjects';
import { byFirstId, operations, refuses, subscriptions } from './operations';
import { bridgeFor, pageAccountClient, resolveDesktopBridge } from './targets';

export type ProjectLocation = 'local' | 'cloud';

/** A project as the pages list it: beside the record, where it lives. */
export interface ListedProject extends ProjectRecord {
  readonly location: ProjectLocation;
}

/** The sample work of a plain browser, which is loaded there alone. */
const works = async () => (await import('./preview')).previewProjects;
const talks = async () => (await import('./preview')).previewConversations;

const now = () => new Date().toISOString();

const inLocation =
  (location: ProjectLocation) =>
  (project: ProjectRecord): ListedProject => ({ ...project, location });

/** The author's works on this machine, which wait for no network. */
async function listProjects(): Promise<readonly ListedProject[]> {
  const found = await (resolveDesktopBridge()?.listProjects?.() ?? (await works()).list());
  return found.map(inLocation('local'));
}

async function listCloudProjects(): Promise<readonly ListedProject[]> {
  const account = await pageAccountClient()?.getDesktopAuthState();
  if (account?.status !== 'signed-in') return [];
  const found = (await cloudProjectBridge.listProjects?.()) ?? [];
  return found.map(inLocation('cloud'));
}

async function createProject({
  location,
  ...input
}: CreateProjectInput & { readonly location: ProjectLocation }): Promise<ListedProject> {
  const target = location === 'cloud' ? cloudProjectBridge : bridgeFor();
  const project = await (target?.createProject?.(input) ?? (await works()).create(input));
  return inLocation(location)(project);
}

async function deleteConversationBatch(
  projectId: string,
  conversationIds: readonly string[],
): Promise<void> {
  const ids = [...new Set(conversationIds)];
  if (ids.length === 0) return;
  if (isCloudId(projectId)) return cloudProjects.deleteConversations(projectId, ids);
  const target = bridgeFor(projectId);
  if (!target) return (await talks()).remove(projectId, ids);
  for (const id of ids) await target.deleteConversation?.(projectId, id);
}

/** What lies in each of the folders. The cloud, and a host that knows no better, are asked for each. */
async function awaitFolderNews(
  projectId: string,
  folders: readonly string[],
  includeHidden: boolean,
  knownStamps?: readonly (string | undefined)[],
): Promise<readonly (FolderListing | null)[]> {
  const target = isCloudId(projectId) ? undefined : bridgeFor(projectId);
  if (target?.awaitFolderNews) {
    return target.awaitFolderNews(projectId, folders, includeHidden, knownStamps);
  }
  return Promise.all(
    folders.map(async (folder) => ({
      stamp: '',
      entries: await projectOperations.listFiles(projectId, folder, includeHidden),
    })),
  );
}

/**
 * The open document, when there is something new in it. A host from before this question still has
 * the real text: an answer meant for a plain browser would take its place and be saved over it.
 */
async function awaitFileNews(
  projectId: string,
  path: string,
  knownStamp?: string,
): Promise<FileNews | null> {
  const target = bridgeFor(projectId);
  if (target?.awaitFileNews) return target.awaitFileNews(projectId, path, knownStamp);
  return { stamp: '', file: await projectOperations.readFile(projectId, path) };
}

/** Works, their conversations, their files and what is known about them. */
export const projectOperations = {
  listProjects,
  listCloudProjects,
  createProject,
  deleteConversationBatch,
  awaitFolderNews,
  awaitFileNews,
  getDroppedFilePath: (file: File): string => bridgeFor()?.getDroppedFilePath?.(file) ?? '',
  ...operations({
    openProjectFolder: async (scene) => (await works()).openFolder(scene),
    syncCloudProjects: () => ({ triggered: false, synced: [], skipped: [], failed: [] }),
    // What was not sent yet lies on this machine, wherever the work does.
    readDrafts: () => [],
    keepDraft: refuses('浏览器预览模式不保存草稿。'),
    forgetDraft: () => undefined,
  }),
  ...operations(
    {
      openProjectDirectory: () => {},
      exportProjectLog: refuses('当前环境不支持打包项目日志。'),
      renameProject: async (projectId, name) => (await works()).rename(projectId, name),
      deleteProject: async (projectId) => (await works()).remove(projectId),
      listProjectArtifacts: async (projectId) => (await works()).artifacts(projectId),

      listConversations: async (projectId) => (await talks()).list(projectId),
      createConversation: async (projectId, options) =>
        (await talks()).create(projectId, options?.title),
      readConversation: async (_projectId, conversationId) => (await talks()).read(conversationId),
      readRunEvents: () => [],
      renameConversation: async (projectId, conversationId, title) => {
        (await talks()).change(projectId, conversationId, { title, updatedAt: now() });
      },
      toggleConversationPin: async (projectId, conversationId, pinned) => {
        if (bridgeFor()) throw new Error('当前桌面窗口尚未加载置顶接口，请重启应用后再试。');
        const pinnedAt = pinned ? now() : undefined;
        return (await talks()).change(projectId, conversationId, { pinnedAt });
      },
      deleteConversation: async (projectId, conversationId) =>
        (await talks()).remove(projectId, [conversationId]),

      listFiles: (_projectId, _directoryPath, _includeHidden, recursive = false) =>
        ['README.md', ...(recursive ? ['src/main.ts', 'src/styles/theme.css'] : [])].map(
          (path) => ({ name: baseName(path), path, kind: 'file', updatedAt: now() }),
        ),
      copyExternalFiles: refuses('浏览器预览模式不支持复制本地文件。'),
      deleteProjectFile: refuses('浏览器预览模式不支持删除本地文件。'),
      chooseExternalFiles: () => [],
      readFile: (_projectId, path) => ({
        path,
        content: '# 浏览器预览\n\n浏览器预览不会读取真实文件。',
        updatedAt: now(),
      }),
      readImageDataUrl: (projectId, path) =>
        refuses(`浏览器预览模式不支持读取本地图片：${projectId}/${path}`)(),
      listRevertedFiles: () => [],
      applyFileChanges: (_projectId, changes) => ({
        applied: changes.map(({ path }) => path),
        skipped: [],
      }),
      revertFileChanges: (_projectId, changes) => ({
        reverted: changes.map(({ path }) => path),
        skipped: [],
      }),
      writeFile: () => true,
      searchFiles: (_projectId, query) =>
        query ? [{ path: 'README.md', line: 1, preview: '浏览器预览搜索结果' }] : [],

      getProjectFacts: () => null,
      getProjectScene: () => defaultSceneDefinition(),
      getProjectDomain: () => ({ domain: null, stale: false }),
      refreshProjectDomain: () => undefined,
      rescanProjectDomain: () => undefined,
      recountProject: (_projectId, scope = 'full') => ({
        countedAt: now(),
        durationMs: 0,
        scope,
        truncated: false,
      }),
    },
    byFirstId,
  ),
  ...subscriptions('onProjectDomainUpdated', 'onProjectDomainRefreshing'),
};
