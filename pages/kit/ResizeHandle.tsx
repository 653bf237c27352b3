import { type KeyboardEvent, type PointerEvent, useEffect, useRef } from 'react';
import { classes } from './classes';
import { followPointer } from './followPointer';

/** How far the pointer has moved, until it lets go. */
type Drag = (distance: number) => void;

const STEP = 16;
const STEPS = new Map([
  ['ArrowLeft', -STEP],
  ['ArrowRight', STEP],
]);

/**
 * The strip over the line between two columns.
 * @param onDrag is called when the author takes it, and answers what follows the pointer
 */
export function ResizeHandle({
  label,
  isHidden,
  offset,
  width,
  onDrag,
}: {
  readonly label: string;
  readonly isHidden: boolean;
  readonly offset: { readonly left: number } | { readonly right: number };
  /** Of the column that it sets. */
  readonly width: number;
  readonly onDrag: () => Drag;
}) {
  const end = useRef<() => void>(undefined);
  useEffect(() => () => end.current?.(), []);

  const take = (event: PointerEvent) => {
    event.preventDefault();
    const startX = event.clientX;
    const drag = onDrag();
    const { cursor, userSelect } = document.body.style;
    Object.assign(document.body.style, { cursor: 'col-resize', userSelect: 'none' });
    const stop = followPointer(
      ({ clientX }) => drag(clientX - startX),
      () => end.current?.(),
    );
    end.current = () => {
      end.current = undefined;
      stop();
      Object.assign(document.body.style, { cursor, userSelect });
    };
  };

  const nudge = (event: KeyboardEvent) => {
    const step = STEPS.get(event.key);
    if (step === undefined) return;
    event.preventDefault();
    onDrag()(step);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be taken with the pointer.
    <div
      className={classes('handle', isHidden && 'is-hidden')}
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width}
      // How far it goes depends on the other columns. Without limits, 100 would count as the end.
      aria-valuemin={width - STEP}
      aria-valuemax={width + STEP}
      aria-hidden={isHidden}
      tabIndex={isHidden ? -1 : 0}
      style={offset}
      onPointerDown={take}
      onKeyDown={nudge}
    />
  );
}
