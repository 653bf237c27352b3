import { memo, useState } from 'react';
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

/** Drawn anew only when its own turn changes or the pointer comes near: there are many of them. */
const TurnMark = memo(function TurnMark({
  turn: { index, startedAt, summary },
  length,
  isActive,
  isHovered,
  onHover,
  onSelect,
}: {
  readonly turn: ConversationTurn;
  readonly length: number;
  readonly isActive: boolean;
  readonly isHovered: boolean;
  readonly onHover: (index: number | undefined) => void;
  readonly onSelect: (index: number) => void;
}) {
  return (
    <button
      type="button"
      aria-current={isActive ? 'true' : undefined}
      aria-label={`第 ${index + 1} 轮对话，${summary}`}
      className={isHovered ? style.hovered : undefined}
      style={{ '--length': `${length}px` } as React.CSSProperties}
      onPointerEnter={() => onHover(index)}
      onPointerLeave={() => onHover(undefined)}
      onClick={() => onSelect(index)}
    >
      {isHovered && (
        <span className={`menu ${style.card}`} aria-hidden>
          <small className="num">{turnTimeLabel(startedAt)}</small>
          <span className="clamp-3">{summary}</span>
        </span>
      )}
    </button>
  );
});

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
  const lengthOf = (index: number) =>
    hovered === undefined ? REST_LENGTH : (LENGTHS[Math.abs(index - hovered)] ?? REST_LENGTH);
  return (
    <nav className={`turn-nav ${style.nav}`} aria-label="对话进度">
      {marked(turns, activeTurnId).map((turn) => (
        <TurnMark
          key={turn.id}
          turn={turn}
          length={lengthOf(turn.index)}
          isActive={turn.id === activeTurnId}
          isHovered={turn.index === hovered}
          onHover={setHovered}
          onSelect={onSelect}
        />
      ))}
    </nav>
  );
}
