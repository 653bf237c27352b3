import type { CSSProperties } from 'react';

/** How far something is, in percent. */
export function ProgressLine({
  label,
  percent,
  className,
}: {
  readonly label: string;
  readonly percent: number;
  readonly className?: string;
}) {
  return (
    <div
      className={className}
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      style={{ '--at': `${percent}%` } as CSSProperties}
    >
      <i />
    </div>
  );
}
