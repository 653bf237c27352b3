import type { ExpertRecord, LocalExpertInput } from '../../shared/records/expert';
import type {
  DramaPitchList,
  LibraryBook,
  PromptShortcut,
  ZeroStateExamples,
  ZeroStateLabels,
  ZeroStateTask,
} from '../../shared/records/feeds';
import type { ProjectScene } from '../../shared/records/project';
import type { SkillHubConfig, SkillRecord } from '../../shared/records/skill';
import { request } from '../contract';

/** What pages read of a project's settings for skills. */
type SkillSettings = Pick<SkillHubConfig, 'localSkillPath'>;

type AnyArguments = (...args: unknown[]) => unknown;

export const skillChannels = {
  listSkills: request<(projectId?: string) => SkillRecord[]>('skills:list'),
  getSkillConfig: request<(projectId: string) => SkillSettings>('skills:config'),
  chooseLocalSkillsFolder: request<(projectId: string) => SkillSettings | null>(
    'skills:chooseLocalFolder',
  ),
  setLocalSkillsPath:
    request<(projectId: string, folderPath?: string) => SkillSettings>('skills:setLocalPath'),
};

export const skillRegistryChannels = {
  refreshRemoteSkills:
    request<(projectId: string, hubUrl?: string) => unknown>('skills:refreshRemote'),
  installRemoteSkill:
    request<(projectId: string, skillId: string, version?: string) => unknown>(
      'skills:installRemote',
    ),
  syncRemoteSkills: request<(projectId: string) => unknown>('skills:syncRemote'),
};

export const communitySkillChannels = {
  getCommunityCatalogStatus: request<AnyArguments>('skills:community:status'),
  refreshCommunityCatalog: request<AnyArguments>('skills:community:refresh'),
  installCommunitySkill: request<AnyArguments>('skills:community:install'),
  uninstallCommunitySkill: request<AnyArguments>('skills:community:uninstall'),
  communityUninstallPreview: request<AnyArguments>('skills:community:uninstallPreview'),
};

export const userSkillChannels = {
  previewUserSkill: request<AnyArguments>('skills:user:previewUserSkill'),
  readUserSkillPreview: request<AnyArguments>('skills:user:readUserSkillPreview'),
  cancelUserSkillPreview: request<AnyArguments>('skills:user:cancelUserSkillPreview'),
  installUserSkill: request<AnyArguments>('skills:user:installUserSkill'),
  readUserSkill: request<AnyArguments>('skills:user:readUserSkill'),
  openUserSkillFolder: request<AnyArguments>('skills:user:openUserSkillFolder'),
  userSkillRemovalPreview: request<AnyArguments>('skills:user:userSkillRemovalPreview'),
  removeUserSkill: request<AnyArguments>('skills:user:removeUserSkill'),
};

export const expertChannels = {
  listExperts: request<() => ExpertRecord[]>('experts:list'),
  saveLocalExpert:
    request<(projectId: string, expert: LocalExpertInput, id?: string) => ExpertRecord>(
      'experts:saveLocal',
    ),
  deleteLocalExpert: request<(id: string) => void>('experts:deleteLocal'),
};

export const materialChannels = {
  listMaterials: request<(projectId: string) => unknown>('materials:list'),
  refreshMaterials: request<(projectId: string, hubUrl?: string) => unknown>('materials:refresh'),
  useMaterial:
    request<(projectId: string, materialId: string, version?: string) => unknown>('materials:use'),
};

/** What the maker's service offers an author who looks for a beginning. */
export const feedChannels = {
  searchLibraryBooks: request<(query: string, limit?: number) => LibraryBook[]>('library:search'),
  listPromptShortcuts: request<() => PromptShortcut[]>('promptShortcuts:list'),
  getZeroStateExamples:
    request<(scene: ProjectScene, task: ZeroStateTask) => ZeroStateExamples>('zeroState:examples'),
  getZeroStateLabels: request<(scene: ProjectScene) => ZeroStateLabels>('zeroState:labels'),
  listDramaPitch: request<() => DramaPitchList>('dramaPitch:list'),
};
