import type { CSSProperties } from 'react';
import { classes } from './classes';

/** How far something is, in percent; without a figure, only that it goes on. */
export function ProgressBar({
  label,
  percent,
  className,
}: {
  readonly label: string;
  readonly percent?: number;
  readonly className?: string | undefined;
}) {
  const isEndless = percent === undefined;
  return (
    <div
      className={classes('progress', isEndless && 'is-endless', className)}
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={isEndless ? undefined : Math.round(percent)}
      style={isEndless ? undefined : ({ '--at': `${percent}%` } as CSSProperties)}
    >
      <i />
    </div>
  );
}
