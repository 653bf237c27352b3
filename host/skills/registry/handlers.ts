import type { skillRegistryChannels } from '../../../bridge/channels/skills';
import type { Served } from '../../../bridge/contract';
import type { Page } from '../../channels';
import { installRemoteSkill } from './installRemoteSkill';
import { refreshRemoteSkills } from './registryFile';
import { syncRemoteSkills } from './syncRemoteSkills';

export const skillRegistryHandlers: Served<typeof skillRegistryChannels, Page> = {
  refreshRemoteSkills,
  installRemoteSkill,
  syncRemoteSkills,
};
