import type { projectSiteChannels } from '../../../bridge/channels/projects';
import type { Served } from '../../../bridge/contract';
import type { Page } from '../../channels';
import { refreshProjectDomain, rescanProjectDomain } from './archive';
import { readProjectDomain } from './archiveFile';
import { getProjectScene } from './sceneFile';

export const projectSiteHandlers: Served<typeof projectSiteChannels, Page> = {
  getProjectDomain: readProjectDomain,
  refreshProjectDomain,
  rescanProjectDomain,
  getProjectScene,
};
