import type { SkillRecord } from '../../../shared/records/skill';
import type { ResolvedSkill } from '../skillFolder';

/** The author's own skills that are installed now. */
export const listUserSkills = async (): Promise<readonly SkillRecord[]> => [];

/** The skill behind `user/<id>`. */
export const resolveUserSkill = async (_id: string): Promise<ResolvedSkill | undefined> =>
  undefined;

/** Keeps every file that the action may have been told of until it ends. */
export const withUserSkillsUsage = <T>(action: () => Promise<T>): Promise<T> => action();
