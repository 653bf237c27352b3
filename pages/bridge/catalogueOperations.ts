import { fallbackExperts } from '../../shared/builtInExperts';
import type { ExpertRecord } from '../../shared/records/expert';
import { byFirstId, operations } from './operations';
import { bridgeFor } from './targets';

/** Skills, experts and what the maker's service offers to begin with. */
export const catalogueOperations = {
  /** Never empty: the built-in experts stand in for a service that names none. */
  listExperts: async (): Promise<readonly ExpertRecord[]> => {
    const experts = (await bridgeFor()?.listExperts?.()) as readonly ExpertRecord[] | undefined;
    return experts?.length ? experts : fallbackExperts;
  },
  ...operations([
    'listPromptShortcuts',
    'searchLibraryBooks',
    'getZeroStateExamples',
    'getZeroStateLabels',
    'listDramaPitch',
    'previewUserSkill',
    'readUserSkillPreview',
    'cancelUserSkillPreview',
    'installUserSkill',
    'readUserSkill',
    'openUserSkillFolder',
    'userSkillRemovalPreview',
    'removeUserSkill',
    'refreshCommunityCatalog',
    'installCommunitySkill',
    'uninstallCommunitySkill',
    'communityUninstallPreview',
    'saveLocalExpert',
    'deleteLocalExpert',
  ]),
  ...operations(
    [
      'listSkills',
      'getSkillConfig',
      'installRemoteSkill',
      'refreshRemoteSkills',
      'syncRemoteSkills',
      'chooseLocalSkillsFolder',
      'setLocalSkillsPath',
    ],
    byFirstId,
  ),
};
