import type { ConversationRecord } from '../../../shared/records/conversation';
import { classes } from '../../kit/classes';
import { Checkbox } from '../../kit/Toggle';
import { MarqueeTitle } from './MarqueeTitle';

/** The row of a conversation while several are picked to be deleted. */
export function SelectableConversationRow({
  conversation: { title, status },
  isSelected,
  onChange,
}: {
  readonly conversation: ConversationRecord;
  readonly isSelected: boolean;
  readonly onChange: (isSelected: boolean) => void;
}) {
  const isRunning = status === 'running';
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox stands in it.
    <label
      className={classes('side-row', 'side-sub', isRunning && 'faint')}
      title={isRunning ? '运行中的对话不可删除' : title}
    >
      <Checkbox
        isOn={isSelected}
        onChange={onChange}
        label={`选择对话${title}`}
        disabled={isRunning}
        tabIndex={-1}
      />
      <MarqueeTitle title={title} />
      {isRunning && <span className="tag">运行中</span>}
    </label>
  );
}
