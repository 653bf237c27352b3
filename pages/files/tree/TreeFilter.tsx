import { Search, X } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { IconButton } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { useWholeWords } from '../../kit/wholeWords';

/** Leaves of the tree what holds these letters. */
export function TreeFilter({
  value,
  onChange,
  clearTitle,
  field,
  children,
}: {
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly clearTitle: string;
  readonly field?: Ref<HTMLInputElement>;
  readonly children?: ReactNode;
}) {
  return (
    <div className="tree-filter">
      <label className="field field-plain">
        <Icon of={Search} size={14} />
        <input
          ref={field}
          placeholder="筛选文件..."
          aria-label="筛选文件"
          {...useWholeWords(value, onChange)}
        />
        {value && <IconButton icon={X} title={clearTitle} isSmall onClick={() => onChange('')} />}
      </label>
      {children}
    </div>
  );
}
