import type { ProjectDomainReadResult } from '../../shared/records/archive';
import type {
  ConversationMessage,
  ConversationRecord,
  CreateConversationInput,
} from '../../shared/records/conversation';
import type { DraftKind, KeptDraft } from '../../shared/records/draft';
import type { ProjectFacts, RecountResult, RecountScope } from '../../shared/records/facts';
import type {
  CreateProjectInput,
  DataDirectoryInfo,
  FolderQuestion,
  ProjectRecord,
  ProjectScene,
  UserWorkspacePaths,
} from '../../shared/records/project';
import type {
  CloudProjectSyncResult,
  ProjectLogExportResult,
} from '../../shared/records/projectTransfer';
import type { RunArtifact } from '../../shared/records/run';
import type { RunEvent } from '../../shared/records/runEvent';
import type { SceneDefinition } from '../../shared/scenes';
import { push, request } from '../contract';

/** Works and their conversations. */
export const projectChannels = {
  getWorkspace: request<() => UserWorkspacePaths>('app:workspace'),
  getDataDirectory: request<() => DataDirectoryInfo>('dataDirectory:get'),
  openDataDirectory: request<() => void>('dataDirectory:open'),

  listProjects: request<() => ProjectRecord[]>('projects:list'),
  createProject: request<(input: CreateProjectInput) => ProjectRecord>('projects:create'),
  renameProject: request<(projectId: string, name: string) => ProjectRecord>('projects:rename'),
  /** Whether a work that is deleted takes its folder along. */
  takesFolderAlong: request<(projectId: string) => boolean>('projects:takesFolderAlong'),
  /** The folder stays where the author was told so, whatever has changed since. */
  deleteProject: request<(projectId: string, mayTakeFolder?: boolean) => void>('projects:delete'),
  openProjectFolder: request<(scene?: ProjectScene) => ProjectRecord | null>('projects:openFolder'),
  /** What the author has to say before the folder that they chose can open. */
  readFolderQuestion: request<() => FolderQuestion | null>('projects:folderQuestion'),
  answerFolderQuestion: request<(projectId: string, isThisWork: boolean) => ProjectRecord | null>(
    'projects:answerFolderQuestion',
  ),
  openProjectDirectory: request<(projectId: string) => void>('projects:openDirectory'),
  listProjectArtifacts: request<(projectId: string) => RunArtifact[]>('projects:artifacts'),

  listConversations: request<(projectId: string) => ConversationRecord[]>('conversations:list'),
  createConversation:
    request<(projectId: string, input?: CreateConversationInput) => ConversationRecord>(
      'conversations:create',
    ),
  readConversation:
    request<(projectId: string, conversationId: string) => ConversationMessage[]>(
      'conversations:read',
    ),
  renameConversation:
    request<(projectId: string, conversationId: string, title: string) => void>(
      'conversations:rename',
    ),
  toggleConversationPin:
    request<(projectId: string, conversationId: string, pinned: boolean) => ConversationRecord>(
      'conversations:pin',
    ),
  deleteConversation:
    request<(projectId: string, conversationId: string) => void>('conversations:delete'),
  readRunEvents: request<(projectId: string, runId: string) => RunEvent[]>('runs:events'),
};

/** The author's words that stand in no document and no message yet. They go with their project. */
export const draftChannels = {
  readDrafts: request<(projectId: string, kind: DraftKind) => KeptDraft[]>('drafts:read'),
  /** In the place of what was kept under the same name. */
  keepDraft: request<(projectId: string, draft: KeptDraft) => void>('drafts:keep'),
  forgetDraft: request<(projectId: string, kind: DraftKind, name: string) => void>('drafts:forget'),
};

/** What goes out of a project for the maker to look into, and what comes in from the cloud. */
export const projectTransferChannels = {
  exportProjectLog: request<(projectId: string) => ProjectLogExportResult>('projects:exportLog'),
  /** Only the rest of one that was cut off, where nobody has just signed in. */
  syncCloudProjects:
    request<(onlyUnfinished?: boolean) => CloudProjectSyncResult>('projects:syncCloud'),
};

/** The structured picture of a work, built from its documents. */
export const projectSiteChannels = {
  getProjectDomain: request<(projectId: string) => ProjectDomainReadResult>('projects:domain'),
  refreshProjectDomain: request<(projectId: string) => void>('projects:refreshDomain'),
  rescanProjectDomain: request<(projectId: string) => void>('projects:rescanDomain'),
  getProjectScene: request<(projectId: string) => SceneDefinition>('projects:scene'),
  onProjectDomainUpdated: push<{ readonly projectId: string }>('projects:domainUpdated'),
  onProjectDomainRefreshing: push<{ readonly projectId: string; readonly refreshing: boolean }>(
    'projects:domainRefreshing',
  ),
};

/** The figures of a work: words, days, stages. */
export const projectFactsChannels = {
  getProjectFacts: request<(projectId: string) => ProjectFacts | null>('projects:facts'),
  recountProject:
    request<(projectId: string, scope?: RecountScope) => RecountResult>('projects:recount'),
};
