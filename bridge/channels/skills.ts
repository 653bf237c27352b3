import type { SkillRecord, SkillSettings } from '../../shared/records/skill';
import type {
  CommunityCatalogStatus,
  RemoteSkillInstallResult,
  SkillRegistryRefreshResult,
  SkillSyncResult,
} from '../../shared/records/skillCatalogue';
import type {
  SkillPackageInspection,
  UserSkillInstallInput,
  UserSkillPreview,
} from '../../shared/records/userSkill';
import { request } from '../contract';

/** All skills that a project can use, and the folder for those that come from elsewhere. */
export const skillChannels = {
  listSkills: request<(projectId?: string) => SkillRecord[]>('skills:list'),
  getSkillConfig: request<(projectId: string) => SkillSettings>('skills:config'),
  chooseLocalSkillsFolder: request<(projectId: string) => SkillSettings | null>(
    'skills:chooseLocalFolder',
  ),
  setLocalSkillsPath:
    request<(projectId: string, folderPath?: string) => SkillSettings>('skills:setLocalPath'),
};

/** The maker's skills; each project has its own versions of them. */
export const skillRegistryChannels = {
  refreshRemoteSkills:
    request<(projectId: string, hubUrl?: string) => SkillRegistryRefreshResult>(
      'skills:refreshRemote',
    ),
  installRemoteSkill:
    request<(projectId: string, skillId: string, version?: string) => RemoteSkillInstallResult>(
      'skills:installRemote',
    ),
  syncRemoteSkills: request<(projectId: string) => SkillSyncResult>('skills:syncRemote'),
};

/** Skills of other authors, reviewed by the maker and installed for all projects. */
export const communitySkillChannels = {
  getCommunityCatalogStatus: request<() => CommunityCatalogStatus>('skills:community:status'),
  /** With `false`, a catalogue of the last 24 hours is good enough. */
  refreshCommunityCatalog: request<(force?: boolean) => CommunityCatalogStatus>(
    'skills:community:refresh',
  ),
  installCommunitySkill: request<(id: string, update?: boolean) => void>(
    'skills:community:install',
  ),
  uninstallCommunitySkill: request<(id: string) => void>('skills:community:uninstall'),
  /** Answers how many local experts would miss it. */
  communityUninstallPreview: request<(id: string) => number>('skills:community:uninstallPreview'),
};

/** Skills that the author imports, or had the agent write. */
export const userSkillChannels = {
  /** Lets the author pick a file, or a folder when asked for one; null when they pick nothing. */
  previewUserSkill: request<(picker?: 'folder') => UserSkillPreview | null>(
    'skills:user:previewUserSkill',
  ),
  readUserSkillPreview: request<(token: string) => UserSkillPreview>(
    'skills:user:readUserSkillPreview',
  ),
  cancelUserSkillPreview: request<(token: string) => void>('skills:user:cancelUserSkillPreview'),
  installUserSkill: request<(input: UserSkillInstallInput) => SkillRecord>(
    'skills:user:installUserSkill',
  ),
  readUserSkill: request<(id: string) => SkillPackageInspection>('skills:user:readUserSkill'),
  openUserSkillFolder: request<(id: string) => void>('skills:user:openUserSkillFolder'),
  /** Answers how many local experts would miss it. */
  userSkillRemovalPreview: request<(id: string) => number>('skills:user:userSkillRemovalPreview'),
  removeUserSkill: request<(id: string) => void>('skills:user:removeUserSkill'),
};
