/** `invalid`: installed, but its files are no longer those of a skill. */
export type SkillAvailability = 'ready' | 'needs-setup' | 'incompatible' | 'invalid';

/** Whether the author brought a skill along or had the agent write it. */
export type UserSkillOrigin = 'import' | 'conversation';

/** One entry of the skill list, installed or only offered. */
export interface SkillRecord {
  readonly id: string;
  /** Names the skill across the whole workbench: source folder, "/" and id. */
  readonly skillKey?: string;
  readonly name: string;
  readonly summary?: string;
  readonly description?: string;
  /** The skill's folder, or where its package can be had. */
  readonly path: string;
  readonly tags?: readonly string[];
  readonly version?: string;
  readonly source: 'system' | 'local' | 'community' | 'user';
  readonly installed: boolean;
  /** Only its name is left, for the messages that were written with it. */
  readonly removed?: true;
  readonly latestVersion?: string;
  readonly updateAvailable?: boolean;
  /** The skill's place among the featured ones, from 1. */
  readonly featured?: number;
  readonly hidden?: boolean;
  readonly hubUrl?: string;
  readonly packageUrl?: string;
  readonly catalogUnavailable?: boolean;
  /** Absent: ready. */
  readonly availability?: SkillAvailability;
  readonly warnings?: readonly string[];
  readonly userOrigin?: UserSkillOrigin;
}

/** A project's own settings for skills. */
export interface SkillHubConfig {
  readonly hubUrl: string;
  readonly localSkillPath: string;
  readonly lockedVersions: Readonly<Record<string, string>>;
  readonly channels: Readonly<Record<string, unknown>>;
  readonly installed: Readonly<Record<string, string>>;
}

/** What pages read of it. */
export type SkillSettings = Pick<SkillHubConfig, 'localSkillPath'>;
