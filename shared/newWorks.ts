import type { ProjectScene } from './records/project';

/** What the record of a new work says of it until its author writes more. */
export const NEW_WORK_DESCRIPTIONS: Readonly<Record<ProjectScene, string>> = {
  novel: '本地 AI 写作工作区，用于保存对话、产物和辅助资料。',
  'short-drama': '短剧剧本项目：从故事到可交付的剧本包。',
};
