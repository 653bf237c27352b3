import type { communitySkillChannels } from '../../../bridge/channels/skills';
import type { Served } from '../../../bridge/contract';
import type { Page } from '../../channels';
import { countLocalExpertsWith } from '../../experts/localExperts';
import { getCommunityCatalogStatus, refreshCommunityCatalog } from './communityCatalogue';
import { installCommunitySkill, uninstallCommunitySkill } from './communitySkills';

export const communitySkillHandlers: Served<typeof communitySkillChannels, Page> = {
  getCommunityCatalogStatus,
  refreshCommunityCatalog,
  installCommunitySkill,
  uninstallCommunitySkill,
  communityUninstallPreview: (id) => countLocalExpertsWith(`community/${id}`),
};
