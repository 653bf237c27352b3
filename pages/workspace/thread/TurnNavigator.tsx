import { useState } from 'react';
import style from './TurnNavigator.module.css';
import { turnTimeLabel } from './times';
import type { ConversationTurn } from './turns';

/** The marks grow towards the pointer. */
const LENGTHS = [28, 20, 16];
const REST_LENGTH = 10;
/** However close the marks stand, more would not fit beside the thread. */
const MOST_MARKS = 150;

/** The turns around the one that is read. */
function marked(turns: readonly ConversationTurn[], activeTurnId: string | undefined) {
  const active = turns.findIndex(({ id }) => id === activeTurnId);
  const last = Math.max(0, turns.length - MOST_MARKS);
  const start = active < 0 ? last : Math.min(last, Math.max(0, active - MOST_MARKS / 2));
  return turns.slice(start, start + MOST_MARKS);
}

/** One mark for each turn, at the edge of the conversation. */
export function TurnNavigator({
  turns,
  activeTurnId,
  onSelect,
}: {
  readonly turns: readonly ConversationTurn[];
  readonly activeTurnId: string | undefined;
  readonly onSelect: (index: number) => void;
}) {
  const [hovered, setHovered] = useState<number>();
  const hoveredTurn = hovered === undefined ? undefined : turns[hovered];
  const lengthOf = (index: number) =>
    hovered === undefined ? REST_LENGTH : (LENGTHS[Math.abs(index - hovered)] ?? REST_LENGTH);
  return (
    <nav className={`turn-nav ${style.nav}`} aria-label="对话进度">
      {marked(turns, activeTurnId).map(({ id, index, summary }) => (
        <button
          type="button"
          key={id}
          aria-current={id === activeTurnId ? 'true' : undefined}
          aria-label={`第 ${index + 1} 轮对话，${summary}`}
          className={index === hovered ? style.hovered : undefined}
          style={{ '--length': `${lengthOf(index)}px` } as React.CSSProperties}
          onPointerEnter={() => setHovered(index)}
          onPointerLeave={() => setHovered(undefined)}
          onClick={() => onSelect(index)}
        >
          {index === hovered && hoveredTurn && (
            <span className={`menu ${style.card}`} aria-hidden>
              <small className="faint num">{turnTimeLabel(hoveredTurn.startedAt)}</small>
              <span>{hoveredTurn.summary}</span>
            </span>
          )}
        </button>
      ))}
    </nav>
  );
}
