import type { projectChannels } from '../../bridge/channels/projects';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import {
  createConversation,
  deleteConversation,
  listConversations,
  readConversation,
  renameConversation,
  toggleConversationPin,
} from './conversations';
import { ensureUserWorkspace, openDataDirectory, resolveDataRoot } from './dataRoots';
import { createProject } from './newProject';
import {
  answerFolderQuestion,
  openProjectDirectory,
  openProjectFolder,
  readFolderQuestion,
} from './openFolder';
import { listProjects } from './projectList';
import { deleteProject, renameProject, takesFolderAlong } from './projectStore';
import { listProjectArtifacts, readRunEvents } from './runRecords';

export const projectHandlers: Served<typeof projectChannels, Page> = {
  getWorkspace: ensureUserWorkspace,
  getDataDirectory: resolveDataRoot,
  openDataDirectory,

  listProjects,
  createProject,
  renameProject,
  deleteProject,
  takesFolderAlong,
  openProjectFolder,
  readFolderQuestion,
  answerFolderQuestion,
  openProjectDirectory,
  listProjectArtifacts,

  listConversations,
  createConversation,
  readConversation,
  renameConversation,
  toggleConversationPin,
  deleteConversation,
  readRunEvents,
};
