import type { SkillAvailability, SkillRecord, UserSkillOrigin } from './skill';

/** What a skill package holds; nothing in it was run to find out. */
export interface SkillPackageInspection {
  readonly name: string;
  readonly description: string;
  readonly version: string;
  readonly tags: readonly string[];
  /** The Markdown file that the agent follows, relative to the package. */
  readonly entry: string;
  /** The whole of that file. */
  readonly text: string;
  /** Sizes are in bytes. */
  readonly files: readonly { readonly path: string; readonly size: number }[];
  /** SHA-256 over all files: two packages with the same digest are the same. */
  readonly digest: string;
  readonly warnings: readonly string[];
  readonly availability: Exclude<SkillAvailability, 'invalid'>;
  /** The id that the package gives itself. */
  readonly externalId: string;
  readonly author: string;
  readonly license: string;
}

/** A skill of the author's that a new package resembles. */
export interface UserSkillMatch {
  readonly id: string;
  readonly name: string;
  readonly identical: boolean;
  /** Installing over it brings it back. */
  readonly removed: boolean;
}

/** A package that waits for the author to install it. */
export interface UserSkillPreview extends SkillPackageInspection {
  readonly token: string;
  readonly origin: UserSkillOrigin;
  readonly matches: readonly UserSkillMatch[];
  /** The installed skills that their author has corrected in the folder: whatever takes their place takes that away. */
  readonly editedIds?: readonly string[];
  /** The skill that an earlier result of the same conversation became under this name. */
  readonly targetId?: string;
  readonly installedId?: string;
  readonly installedSkill?: SkillRecord;
}

export interface UserSkillInstallInput {
  readonly token: string;
  /** Of the preview that the author saw. */
  readonly digest: string;
  readonly name: string;
  readonly description: string;
  /** The skill to update; absent for a new one. */
  readonly targetId?: string;
}
