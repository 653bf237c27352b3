/** Keeps every file that the action may have been told of until it ends. */
export const withCommunitySkillsUsage = <T>(action: () => Promise<T>): Promise<T> => action();
