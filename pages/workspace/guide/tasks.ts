import {
  ZERO_STATE_TASKS,
  type ZeroStateLabels,
  type ZeroStateTask,
} from '../../../shared/records/feeds';
import type { ProjectScene } from '../../../shared/records/project';

const LABELS: Readonly<Record<ProjectScene, Readonly<Record<ZeroStateTask, string>>>> = {
  novel: {
    open_new: '找灵感',
    continue: '续写卡文',
    teardown: '拆爆款',
    outline: '起章纲',
    characters: '人物设定',
    daily: '每日情报',
  },
  'short-drama': {
    open_new: '找灵感',
    continue: '续写剧本',
    teardown: '拆解爆款',
    outline: '分集纲',
    characters: '人物小传',
    daily: '每日情报',
  },
};

/** What the service calls a task, but for the first, which is a beginning in every work. */
export const guideTasks = (scene: ProjectScene, { labels }: ZeroStateLabels) =>
  ZERO_STATE_TASKS.map((task) => ({
    value: task,
    label: (task !== 'open_new' && labels[task]) || LABELS[scene][task],
  }));

/** Names a case in the statistics without telling its text. */
export function caseIdOf(text: string): string {
  let hash = 0;
  for (const character of text) hash = (hash * 31 + character.charCodeAt(0)) % 100_000;
  return `case-${hash.toString(36)}`;
}
