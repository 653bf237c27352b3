/** Where the author's own skills lie until another folder is chosen. */
export const localSkillsDefaultPath = '~/.quenda/skills';
