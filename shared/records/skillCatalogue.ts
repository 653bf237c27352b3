import type { SkillRecord, SkillSettings } from './skill';

/** The maker's own skills, which a project installs for itself. */
export interface SkillRegistryRefreshResult {
  /** The address that answered; it may be a mirror. */
  readonly hubUrl: string;
  readonly updatedAt?: string;
  readonly skillCount: number;
}

export interface RemoteSkillInstallResult {
  readonly skill: SkillRecord;
  readonly config: SkillSettings;
}

export interface SkillSyncResult {
  readonly hubUrl: string;
  readonly installedCount: number;
  readonly updatedCount: number;
  readonly failed: readonly { readonly skillId: string; readonly message: string }[];
}

/** The skills of other authors, which are installed once for all projects. */
export interface CommunityCatalogStatus {
  /** Absent until the catalogue was fetched for the first time. */
  readonly fetchedAt?: string;
}
