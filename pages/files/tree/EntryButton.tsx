import { ChevronDown, ChevronRight } from 'lucide-react';
import { type CSSProperties, memo } from 'react';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { classes } from '../../kit/classes';
import { FileKindIcon } from '../../kit/FileKindIcon';
import { Icon, Spinner } from '../../kit/Icon';
import { MiddleTruncatedName } from '../MiddleTruncatedName';

/** One row of the tree. What it does is the list's to know: there may be thousands. */
export const EntryButton = memo(function EntryButton({
  entry,
  depth,
  isOpen,
  isLoading,
  isCurrent,
  isDropTarget,
}: {
  readonly entry: ProjectFileEntry;
  readonly depth: number;
  readonly isOpen: boolean;
  readonly isLoading: boolean;
  readonly isCurrent: boolean;
  readonly isDropTarget: boolean;
}) {
  const isFolder = entry.kind === 'directory';
  return (
    <button
      type="button"
      tabIndex={-1}
      className={classes('tree-row', isDropTarget && 'is-drop')}
      style={depth > 0 ? ({ '--depth': depth } as CSSProperties) : undefined}
      title={entry.path}
      aria-expanded={isFolder ? isOpen : undefined}
      aria-current={isCurrent || undefined}
    >
      {!isFolder && <FileKindIcon path={entry.path} />}
      {isFolder && isLoading && <Spinner size={15} />}
      {isFolder && !isLoading && <Icon of={isOpen ? ChevronDown : ChevronRight} size={15} />}
      <MiddleTruncatedName name={entry.name} kind={entry.kind} />
    </button>
  );
});
