import type { communitySkillChannels } from '../../../bridge/channels/skills';
import type { Served } from '../../../bridge/contract';
import type { Page } from '../../channels';
import { getCommunityCatalogStatus, refreshCommunityCatalog } from './communityCatalogue';
import { installCommunitySkill, uninstallCommunitySkill } from './communitySkills';

/** How many experts a skill serves, the experts' own room answers. */
export const communitySkillHandlers: Served<
  Omit<typeof communitySkillChannels, 'communityUninstallPreview'>,
  Page
> = {
  getCommunityCatalogStatus,
  refreshCommunityCatalog,
  installCommunitySkill,
  uninstallCommunitySkill,
};
