import { projectChannels } from '../../bridge/channels/projects';
import type { Served } from '../../bridge/contract';
import { notYet, type Page } from '../pages';
import { ensureUserWorkspace, openDataDirectory, resolveDataRoot } from './dataRoots';
import { createProject } from './newProject';
import { openProjectDirectory, openProjectFolder } from './openFolder';
import { listProjects } from './projectList';
import { deleteProject, renameProject } from './projectStore';

export const projectHandlers: Served<typeof projectChannels, Page> = {
  ...notYet(projectChannels, '项目'),

  getWorkspace: ensureUserWorkspace,
  getDataDirectory: resolveDataRoot,
  openDataDirectory,

  listProjects,
  createProject,
  renameProject,
  deleteProject,
  openProjectFolder,
  openProjectDirectory,
};
