import { Search, X } from 'lucide-react';
import { IconButton } from '../kit/Button';
import { classes } from '../kit/classes';
import { Icon } from '../kit/Icon';
import { useWholeWords } from '../kit/wholeWords';

/** A field that narrows what stands below it. */
export function ShelfSearch({
  label,
  placeholder,
  value,
  onChange,
  className,
}: {
  readonly label: string;
  readonly placeholder: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly className?: string;
}) {
  return (
    <div className={classes('field', className)}>
      <Icon of={Search} size={14} />
      <input aria-label={label} placeholder={placeholder} {...useWholeWords(value, onChange)} />
      {value && <IconButton icon={X} isSmall title="清空搜索" onClick={() => onChange('')} />}
    </div>
  );
}
