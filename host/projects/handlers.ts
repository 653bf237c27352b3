import type { projectChannels } from '../../bridge/channels/projects';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { chooseExternalFiles, copyExternalFiles } from '../workspace/externalFiles';
import { awaitFolderNews, listFiles } from '../workspace/fileListing';
import { awaitFileNews } from '../workspace/fileNews';
import { readImageDataUrl } from '../workspace/imagePreviews';
import { deleteProjectFile, readProjectFile, writeProjectFile } from '../workspace/projectFiles';
import { searchProjectFiles } from '../workspace/projectSearch';
import {
  applyProjectFileChanges,
  listRevertedFiles,
  revertProjectFileChanges,
} from '../workspace/revertChanges';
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
import { openProjectDirectory, openProjectFolder } from './openFolder';
import { listProjects } from './projectList';
import { deleteProject, renameProject } from './projectStore';
import { listProjectArtifacts, readRunEvents } from './runRecords';

export const projectHandlers: Served<typeof projectChannels, Page> = {
  getWorkspace: ensureUserWorkspace,
  getDataDirectory: resolveDataRoot,
  openDataDirectory,

  listProjects,
  createProject,
  renameProject,
  deleteProject,
  openProjectFolder,
  openProjectDirectory,
  listProjectArtifacts,

  listConversations,
  createConversation,
  readConversation,
  renameConversation,
  toggleConversationPin,
  deleteConversation,
  readRunEvents,

  listFiles,
  awaitFolderNews,
  readFile: readProjectFile,
  awaitFileNews,
  writeFile: writeProjectFile,
  deleteProjectFile,
  chooseExternalFiles,
  copyExternalFiles,
  searchFiles: searchProjectFiles,
  revertFileChanges: revertProjectFileChanges,
  listRevertedFiles,
  applyFileChanges: applyProjectFileChanges,
  readImageDataUrl,
};
