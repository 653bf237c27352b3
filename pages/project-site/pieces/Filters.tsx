import type { Option } from '../../kit/Choice';
import { classes } from '../../kit/classes';

/** Choices above a list or a drawing. One of them always holds. */
export function Filters<V extends string>({
  label,
  options,
  value,
  onChange,
  className,
}: {
  /** What is chosen here, for those who do not see what lies below. */
  readonly label: string;
  readonly options: readonly Option<V>[];
  readonly value: V;
  readonly onChange: (value: V) => void;
  readonly className?: string;
}) {
  return (
    <fieldset className={classes('filters', className)} aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  );
}
