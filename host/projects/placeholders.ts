import { NEW_WORK_DESCRIPTIONS } from '../../shared/newWorks';

/** What stands for a name and a description until the author writes them. */
export const UNNAMED_PROJECT = '未命名项目';
export const NEW_PROJECT_DESCRIPTION = '一个新的本地项目。';
export const OPENED_FOLDER_DESCRIPTION = '从本地文件夹打开的项目。';
/** Tells a machine that holds nothing but the first, empty project from one with works of its own. */
export const AUTO_CREATED_PROJECT_DESCRIPTION = '默认本地项目，用于承载对话、产物和辅助资料。';

const PLACEHOLDERS: readonly unknown[] = [
  NEW_PROJECT_DESCRIPTION,
  OPENED_FOLDER_DESCRIPTION,
  AUTO_CREATED_PROJECT_DESCRIPTION,
  ...Object.values(NEW_WORK_DESCRIPTIONS),
];

export const isPlaceholder = (description: unknown): boolean => PLACEHOLDERS.includes(description);

/** What the author has told of a work; none as long as something else stands for it. */
export function writtenStory(description: string): string | undefined {
  const story = description.trim();
  return story && !isPlaceholder(story) ? story : undefined;
}
