import type { skillChannels } from '../../bridge/channels/skills';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { chooseLocalSkillsFolder, getSkillConfig, setLocalSkillsPath } from './skillConfig';
import { listSkills } from './skillList';

export const skillHandlers: Served<typeof skillChannels, Page> = {
  listSkills,
  getSkillConfig,
  chooseLocalSkillsFolder,
  setLocalSkillsPath,
};
