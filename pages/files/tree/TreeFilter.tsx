import type { ReactNode, Ref } from 'react';
import { SearchField } from '../../kit/SearchField';

/** Leaves of the tree what holds these letters. */
export function TreeFilter({
  children,
  ...search
}: {
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly clearTitle: string;
  readonly field?: Ref<HTMLInputElement>;
  readonly children?: ReactNode;
}) {
  return (
    <div className="tree-filter">
      <SearchField
        label="筛选文件"
        placeholder="筛选文件..."
        className="field field-plain grow"
        {...search}
      />
      {children}
    </div>
  );
}
