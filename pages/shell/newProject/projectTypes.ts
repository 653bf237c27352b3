import { withoutGoalCommand } from '../../../shared/goalCommand';
import type { ProjectScene } from '../../../shared/records/project';

interface ProjectType {
  readonly label: string;
  readonly placeholder: string;
}

export const projectTypePrompts: Readonly<Record<ProjectScene, ProjectType>> = {
  novel: {
    label: '网文小说',
    placeholder: '描述你想写的小说，比如「一个能听见谎言的少女，误入了全员说真话的城市」…',
  },
  'short-drama': {
    label: '短剧剧本',
    placeholder: '描述你想写的短剧，比如「重生后不再做豪门替身，转身成为前夫的甲方」…',
  },
};

/** A work is named after the first words that its author says about it. */
export const projectNameFrom = (prompt: string): string =>
  Array.from(withoutGoalCommand(prompt.trim()).split('\n')[0] ?? '')
    .slice(0, 24)
    .join('');
