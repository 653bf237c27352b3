import { type ComponentProps, type SyntheticEvent, useMemo, useRef } from 'react';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { classes } from '../../kit/classes';
import { useOneStop } from '../../kit/oneStop';
import { useVisibleRows } from '../../kit/useVisibleRows';
import { useConversationStore } from '../../stores/conversationStore';
import { EntryButton } from './EntryButton';
import style from './FileTree.module.css';
import { type TreeRow, treeRows, withUnopened } from './folderListings';
import { FIRST_ROW } from './moveByKey';
import { openEntry } from './openEntry';
import type { FileTree } from './useFileTree';

/** What the filter leaves of a tree. It also finds what lies in folders that were never opened. */
export function useTreeRows({ tree }: FileTree, filter: string) {
  const files = useConversationStore(({ referenceFiles }) => referenceFiles);
  const isFiltered = filter.trim() !== '';
  const searched = useMemo(
    () => (isFiltered ? { ...tree, listings: withUnopened(tree.listings, files) } : tree),
    [tree, files, isFiltered],
  );
  const rows = useMemo(() => treeRows(searched, filter), [searched, filter]);
  return { rows, isFiltered };
}

/** The entry whose row an event comes from. */
export function entryBelow(
  rows: readonly TreeRow[],
  { target }: SyntheticEvent,
): ProjectFileEntry | undefined {
  const path = target instanceof Element && target.closest<HTMLElement>('.tree-row')?.title;
  const row = rows.find((candidate) => candidate.kind === 'entry' && candidate.entry.path === path);
  return row?.kind === 'entry' ? row.entry : undefined;
}

/** Folders and files below each other. A click opens them. */
export function TreeRows({
  files: { tree, toggle },
  rows,
  isFiltered,
  openPath,
  isDropTarget,
  onOpenFile = openEntry,
  children,
  ...rest
}: ComponentProps<'div'> & {
  readonly files: FileTree;
  readonly rows: readonly TreeRow[];
  readonly isFiltered: boolean;
  readonly openPath?: string;
  readonly isDropTarget?: (entry: ProjectFileEntry) => boolean;
  readonly onOpenFile?: (entry: ProjectFileEntry) => unknown;
}) {
  const list = useRef<HTMLDivElement>(null);
  const visible = useVisibleRows(list, rows.length);
  const { leaveBackwards, ...stop } = useOneStop(
    (rowList) =>
      rowList.querySelector<HTMLElement>('[aria-current]') ?? rowList.querySelector(FIRST_ROW),
  );
  const rootError = tree.errors.get('');
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its rows are buttons.
    <div
      className="tree-rows"
      {...stop}
      {...rest}
      ref={list}
      onKeyDown={leaveBackwards}
      onClick={(event) => {
        const entry = entryBelow(rows, event);
        if (entry?.kind === 'directory') toggle(entry.path);
        else if (entry) onOpenFile(entry);
      }}
    >
      {rootError && <p className={classes('fine', style.none, 'is-danger')}>{rootError}</p>}
      <div style={{ height: visible.above }} />
      {rows.slice(visible.from, visible.to).map((row) =>
        row.kind === 'error' ? (
          <p
            key={`!${row.path}`}
            className={style.error}
            style={{ paddingInlineStart: 28 + 18 * row.depth }}
            title={row.message}
          >
            {row.message}
          </p>
        ) : (
          <EntryButton
            key={row.entry.path}
            entry={row.entry}
            depth={row.depth}
            isOpen={tree.expanded.has(row.entry.path) || isFiltered}
            isLoading={tree.loading.has(row.entry.path)}
            isCurrent={row.entry.path === openPath}
            isDropTarget={isDropTarget?.(row.entry) ?? false}
          />
        ),
      )}
      {visible.below > 0 && <div style={{ height: visible.below }} />}
      {rows.length === 0 && !rootError && tree.listings.has('') && (
        <p className={`fine ${style.none}`} role="status">
          没有匹配的文件。
        </p>
      )}
      {children}
    </div>
  );
}
