import type { userSkillChannels } from '../../../bridge/channels/skills';
import type { Served } from '../../../bridge/contract';
import type { Page } from '../../channels';
import { installUserSkill, removeUserSkill } from './installUserSkill';
import { previewUserSkill } from './pickUserSkill';
import { readCorrectedPreview } from './skillDrafts';
import { cancelUserSkillPreview } from './staging';
import { openUserSkillFolder, readUserSkill } from './userSkills';

/** How many experts a skill serves, the experts' own room answers. */
export const userSkillHandlers: Served<
  Omit<typeof userSkillChannels, 'userSkillRemovalPreview'>,
  Page
> = {
  previewUserSkill,
  readUserSkillPreview: readCorrectedPreview,
  cancelUserSkillPreview,
  installUserSkill,
  readUserSkill,
  openUserSkillFolder,
  removeUserSkill,
};
