import type { ConversationMessage, ConversationRecord } from '../../shared/records/conversation';
import type { ProjectFileChange, ProjectFileEntry } from '../../shared/records/file';
import type { DataDirectoryInfo, ProjectRecord, ProjectScene } from '../../shared/records/project';
import type { RunEvent } from '../../shared/records/runEvent';
import { push, request } from '../contract';

export interface CreateProjectInput {
  readonly name: string;
  readonly description?: string;
  readonly scene?: ProjectScene;
}

/** Works, their conversations and their files. */
export const projectChannels = {
  getWorkspace: request<() => unknown>('app:workspace'),
  getDataDirectory: request<() => DataDirectoryInfo>('dataDirectory:get'),
  openDataDirectory: request<() => void>('dataDirectory:open'),

  listProjects: request<() => ProjectRecord[]>('projects:list'),
  createProject: request<(input: CreateProjectInput) => ProjectRecord>('projects:create'),
  renameProject: request<(projectId: string, name: string) => ProjectRecord>('projects:rename'),
  deleteProject: request<(projectId: string) => void>('projects:delete'),
  openProjectFolder: request<(scene: ProjectScene) => ProjectRecord | null>('projects:openFolder'),
  openProjectDirectory: request<(projectId: string) => void>('projects:openDirectory'),
  listProjectArtifacts: request<(projectId: string) => unknown[]>('projects:artifacts'),

  listConversations: request<(projectId: string) => ConversationRecord[]>('conversations:list'),
  createConversation:
    request<(projectId: string, input?: { readonly title?: string }) => ConversationRecord>(
      'conversations:create',
    ),
  readConversation:
    request<(projectId: string, conversationId: string) => ConversationMessage[]>(
      'conversations:read',
    ),
  renameConversation:
    request<(projectId: string, conversationId: string, title: string) => ConversationRecord>(
      'conversations:rename',
    ),
  toggleConversationPin:
    request<(projectId: string, conversationId: string, pinned: boolean) => ConversationRecord>(
      'conversations:pin',
    ),
  deleteConversation:
    request<(projectId: string, conversationId: string) => void>('conversations:delete'),
  readRunEvents: request<(projectId: string, runId: string) => RunEvent[]>('runs:events'),

  listFiles: request<
    (
      projectId: string,
      directoryPath?: string,
      includeHiddenDirectories?: boolean,
      recursive?: boolean,
    ) => ProjectFileEntry[]
  >('files:list', { defaults: [undefined, '', false, false] }),
  readFile: request<(projectId: string, filePath: string) => unknown>('files:read'),
  writeFile:
    request<(projectId: string, filePath: string, content: string) => unknown>('files:write'),
  searchFiles: request<(projectId: string, query: string) => unknown[]>('files:search'),
  deleteProjectFile: request<(projectId: string, filePath: string) => void>('files:delete'),
  chooseExternalFiles: request<(projectId: string) => unknown>('files:chooseExternal'),
  copyExternalFiles: request<
    (projectId: string, sourcePaths: readonly string[], directoryPath?: string) => unknown
  >('files:copyExternal', { defaults: [undefined, undefined, ''] }),
  applyFileChanges:
    request<(projectId: string, changes: readonly ProjectFileChange[]) => unknown>(
      'files:applyChanges',
    ),
  revertFileChanges:
    request<(projectId: string, changes: readonly ProjectFileChange[]) => unknown>(
      'files:revertChanges',
    ),
  readImageDataUrl: request<(projectId: string, imagePath: string) => unknown>('images:dataUrl'),
};

export const projectTransferChannels = {
  exportProjectLog:
    request<(projectId: string) => { readonly filePath: string }>('projects:exportLog'),
  syncCloudProjects: request<() => unknown>('projects:syncCloud'),
};

/** The structured picture of a work, built from its documents. */
export const projectSiteChannels = {
  getProjectDomain: request<(projectId: string) => unknown>('projects:domain'),
  refreshProjectDomain: request<(projectId: string) => unknown>('projects:refreshDomain'),
  rescanProjectDomain: request<(projectId: string) => unknown>('projects:rescanDomain'),
  getProjectScene: request<(projectId: string) => unknown>('projects:scene'),
  onProjectDomainUpdated: push<{ readonly projectId: string }>('projects:domainUpdated'),
  onProjectDomainRefreshing: push<{ readonly projectId: string; readonly refreshing: boolean }>(
    'projects:domainRefreshing',
  ),
};

export const projectFactsChannels = {
  getProjectFacts: request<(projectId: string) => unknown>('projects:facts'),
  recountProject: request<(projectId: string, scope?: string) => unknown>('projects:recount'),
};
