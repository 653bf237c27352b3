import { inTurn } from '../../../shared/inTurn';
import { note } from '../../devLog';
import { communityIndexPath, removeUnusedPackages } from './communityIndex';

/** The runs at work, those included that work for others. */
let runs = 0;

export const areSkillsInUse = (): boolean => runs > 0;

/** What is installed changes, and unused packages go, one at a time; runs begin in between. */
export const changingCommunitySkills = <T>(change: () => Promise<T>): Promise<T> =>
  inTurn(communityIndexPath(), change);

/** Only while skills are being changed. An agent may be reading what was replaced meanwhile. */
export async function cleanUp(): Promise<void> {
  if (!areSkillsInUse()) await removeUnusedPackages();
}

/** What is left over now goes the next time. */
export const tryToCleanUp = (): Promise<void> =>
  cleanUp().catch((error) =>
    note({ scope: 'skills.cleanup', message: String(error), level: 'warn' }),
  );

/** Keeps every file that the action may have been told of until it ends. */
export async function withCommunitySkillsUsage<T>(action: () => Promise<T>): Promise<T> {
  await changingCommunitySkills(async () => {
    runs += 1;
  });
  try {
    return await action();
  } finally {
    await changingCommunitySkills(async () => {
      runs -= 1;
      await tryToCleanUp();
    });
  }
}
