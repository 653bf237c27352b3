import { baseName } from '../../../shared/paths';
import { defaultSceneDefinition } from '../../../shared/scenes';
import { bridgeFor } from '../targets';
import { type PreviewAnswers, refuses } from './contract';
import { previewConversations as talks, previewProjects as works } from './sampleWork';

const now = () => new Date().toISOString();

export const projectAnswers = {
  openProjectFolder: works.openFolder,
  readFolderQuestion: () => null,
  answerFolderQuestion: () => null,
  syncCloudProjects: () => ({ triggered: false, synced: [], skipped: [], failed: [] }),
  readDrafts: () => [],
  keepDraft: refuses('浏览器预览模式不保存草稿。'),
  forgetDraft: () => undefined,

  openProjectDirectory: () => {},
  exportProjectLog: refuses('当前环境不支持打包项目日志。'),
  renameProject: works.rename,
  deleteProject: works.remove,
  // A host from before this question may do so.
  takesFolderAlong: () => true,
  listProjectArtifacts: works.artifacts,

  listConversations: talks.list,
  createConversation: (projectId, options) => talks.create(projectId, options?.title),
  readConversation: (_projectId, conversationId) => talks.read(conversationId),
  readRunEvents: () => [],
  renameConversation: (projectId, conversationId, title) => {
    talks.change(projectId, conversationId, { title, updatedAt: now() });
  },
  toggleConversationPin: (projectId, conversationId, pinned) => {
    if (bridgeFor()) throw new Error('当前桌面窗口尚未加载置顶接口，请重启应用后再试。');
    const pinnedAt = pinned ? now() : undefined;
    return talks.change(projectId, conversationId, { pinnedAt });
  },
  deleteConversation: (projectId, conversationId) => talks.remove(projectId, [conversationId]),

  listFiles: (_projectId, _directoryPath, _includeHidden, recursive = false) =>
    ['README.md', ...(recursive ? ['src/main.ts', 'src/styles/theme.css'] : [])].map((path) => ({
      name: baseName(path),
      path,
      kind: 'file',
      updatedAt: now(),
    })),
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
  listRevertedChanges: () => [],
  applyFileChanges: (_projectId, changes) => ({
    applied: changes.map(({ path }) => path),
    changeIds: changes.map(({ id }) => id),
    skipped: [],
  }),
  revertFileChanges: (_projectId, changes) => ({
    reverted: changes.map(({ path }) => path),
    changeIds: changes.map(({ id }) => id),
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
} satisfies PreviewAnswers;
