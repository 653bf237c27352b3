import { ChevronDown, ChevronRight, Search, Trash2, X } from 'lucide-react';
import {
  type CSSProperties,
  type DragEvent,
  type KeyboardEvent,
  memo,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { parentPath } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { projectCapabilities } from '../../bridge/cloudIds';
import { IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon, Spinner } from '../../kit/Icon';
import { ContextMenu, MenuItem } from '../../kit/Menu';
import { ResizeHandle } from '../../kit/ResizeHandle';
import { DialogRequestHost } from '../../shell/DialogRequestHost';
import { useConversationStore } from '../../stores/conversationStore';
import type { ConfirmRequest } from '../../stores/dialogRequest';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { FileKindIcon } from '../FileKindIcon';
import { MiddleTruncatedName } from '../MiddleTruncatedName';
import { deleteRequest } from './deleteRequest';
import { useDropCopy } from './dropCopy';
import style from './FileTree.module.css';
import { type EntryRow, treeRows } from './treeRows';
import { useFileTree } from './useFileTree';
import { useVisibleRows } from './useVisibleRows';

const open = (entry: ProjectFileEntry) =>
  useConversationStore
    .getState()
    .openFile(entry)
    .catch((error) => toast.error(errorText(error, `无法打开 ${entry.path}`)));

/** The arrows go from row to row, and open and close folders. */
function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  const row = event.target;
  if (!(row instanceof HTMLElement) || !row.matches('.tree-row')) return;
  const isOpen = row.getAttribute('aria-expanded');
  if (
    (event.key === 'ArrowRight' && isOpen === 'false') ||
    (event.key === 'ArrowLeft' && isOpen === 'true')
  ) {
    row.click();
  } else {
    const step = { ArrowDown: 'nextElementSibling', ArrowUp: 'previousElementSibling' } as const;
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    const next = row[step[event.key]];
    if (next instanceof HTMLElement) next.focus();
  }
  event.preventDefault();
}

/** The project's files, floating over the document. */
export function FileTree({
  projectId,
  width,
  onResize,
  isVisible,
  onHide,
}: {
  readonly projectId: string;
  readonly width: number;
  readonly onResize: (width: number) => void;
  readonly isVisible: boolean;
  readonly onHide: () => void;
}) {
  const { tree, toggle, refresh, forget } = useFileTree(projectId);
  const filter = useWorkspaceStore(({ searchQuery }) => searchQuery);
  const setFilter = useWorkspaceStore((workspace) => workspace.setSearchQuery);
  const openPath = useWorkspaceStore(({ selectedFile }) => selectedFile?.path);
  const [request, setRequest] = useState<ConfirmRequest | null>(null);
  const { editFiles } = projectCapabilities(projectId);
  const { dropFolder, dropTarget } = useDropCopy(projectId, refresh);

  const rows = useMemo(() => treeRows(tree, filter), [tree, filter]);
  const list = useRef<HTMLDivElement>(null);
  const visible = useVisibleRows(list, rows.length);
  const field = useFocusedFilter();
  const own = useRef<HTMLElement>(null);
  const isMenuOpen = useHidingByPress(own, isVisible, onHide);

  const rootError = tree.errors.get('');
  return (
    <aside
      ref={own}
      className={classes('tree', style.tree, !isVisible && style.hidden)}
      style={{ width }}
      aria-label="文件列表"
      inert={!isVisible}
    >
      <ResizeHandle
        label="调整文件树宽度"
        isHidden={!isVisible}
        offset={{ left: -5 }}
        width={width}
        onDrag={() => (distance) => onResize(width - distance)}
      />
      <div className="tree-filter">
        <label className="field field-plain">
          <Icon of={Search} size={14} />
          <input
            ref={field}
            value={filter}
            placeholder="筛选文件..."
            aria-label="筛选文件"
            onChange={(event) => setFilter(event.target.value)}
          />
          {filter && (
            <IconButton icon={X} title="清空搜索框" isSmall onClick={() => setFilter('')} />
          )}
        </label>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the rows in it take the keys. */}
      <div
        ref={list}
        className={classes('tree-rows', dropTarget === '' && style.dropRoot)}
        onKeyDown={moveByKey}
        {...dropFolder('')}
      >
        {rootError && <p className={style.error}>{rootError}</p>}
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
            <Row
              key={row.entry.path}
              row={row}
              isOpen={
                row.entry.kind === 'directory' &&
                (tree.expanded.has(row.entry.path) || filter.trim() !== '')
              }
              isLoading={tree.loading.has(row.entry.path)}
              isCurrent={row.entry.path === openPath}
              isDropTarget={dropTarget !== '' && dropTarget === folderOf(row.entry)}
              onOpen={() =>
                row.entry.kind === 'directory' ? toggle(row.entry.path) : open(row.entry)
              }
              onDelete={
                editFiles
                  ? () => setRequest(deleteRequest(projectId, row.entry, { refresh, forget }))
                  : undefined
              }
              onMenu={(isOpen) => {
                isMenuOpen.current = isOpen;
              }}
              drop={dropFolder(folderOf(row.entry))}
            />
          ),
        )}
        <div style={{ height: visible.below }} />
        {rows.length === 0 && !rootError && tree.listings.has('') && (
          <p className={style.none}>没有匹配的文件。</p>
        )}
      </div>
      <DialogRequestHost request={request} onOpenChange={(isOpen) => !isOpen && setRequest(null)} />
    </aside>
  );
}

/** Where something dropped on a row goes. */
const folderOf = ({ kind, path }: ProjectFileEntry) =>
  kind === 'directory' ? path : parentPath(path);

interface RowProps {
  readonly row: EntryRow;
  readonly isOpen: boolean;
  readonly isLoading: boolean;
  readonly isCurrent: boolean;
  readonly isDropTarget: boolean;
  readonly onOpen: () => void;
  readonly onDelete: (() => void) | undefined;
  readonly onMenu: (isOpen: boolean) => void;
  readonly drop: Partial<
    Record<`onDrag${'Over' | 'Leave'}` | 'onDrop', (event: DragEvent) => void>
  >;
}

const Row = memo(
  function Row({
    row: { depth, entry },
    isOpen,
    isLoading,
    isCurrent,
    isDropTarget,
    onOpen,
    onDelete,
    onMenu,
    drop,
  }: RowProps) {
    const isFolder = entry.kind === 'directory';
    const row = (
      <button
        type="button"
        className={classes('tree-row', isDropTarget && 'is-drop')}
        style={depth > 0 ? ({ '--depth': depth } as CSSProperties) : undefined}
        title={entry.path}
        aria-expanded={isFolder ? isOpen : undefined}
        aria-current={isCurrent || undefined}
        onClick={onOpen}
        {...drop}
      >
        {isFolder ? (
          isLoading ? (
            <Spinner size={15} />
          ) : (
            <Icon of={isOpen ? ChevronDown : ChevronRight} size={15} />
          )
        ) : (
          <FileKindIcon path={entry.path} />
        )}
        <MiddleTruncatedName name={entry.name} kind={entry.kind} />
      </button>
    );
    if (!onDelete) return row;
    return (
      <ContextMenu target={row} onOpenChange={onMenu}>
        <MenuItem icon={Trash2} isDanger onSelect={onDelete}>
          删除
        </MenuItem>
      </ContextMenu>
    );
  },
  // What a row does follows from its entry: new functions alone are no reason to draw it.
  (before, after) =>
    before.row.entry === after.row.entry &&
    before.row.depth === after.row.depth &&
    before.isOpen === after.isOpen &&
    before.isLoading === after.isLoading &&
    before.isCurrent === after.isCurrent &&
    before.isDropTarget === after.isDropTarget,
);

/** The search shortcut leads here. */
function useFocusedFilter() {
  const field = useRef<HTMLInputElement>(null);
  const signal = useWorkspaceStore(({ searchFocusSignal }) => searchFocusSignal);
  useEffect(() => {
    if (signal === 0) return;
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [signal]);
  return field;
}

/** What lies over the page and yet belongs to the tree, or to no place at all. */
const ELSEWHERE = '[data-tree-switch], [role="dialog"], [role="menu"], .scrim, .toasts';

/** A press beside the tree hides it; while a row's menu is open, it only closes the menu. */
function useHidingByPress(
  own: { readonly current: HTMLElement | null },
  isVisible: boolean,
  onHide: () => void,
) {
  const isMenuOpen = useRef(false);
  useEffect(() => {
    if (!isVisible) return;
    const press = ({ target }: PointerEvent) => {
      const isElsewhere = target instanceof Element && target.closest(ELSEWHERE) !== null;
      const isInside = target instanceof Node && own.current?.contains(target);
      if (!isMenuOpen.current && !isInside && !isElsewhere) onHide();
    };
    window.addEventListener('pointerdown', press, { capture: true });
    return () => window.removeEventListener('pointerdown', press, { capture: true });
  }, [own, isVisible, onHide]);
  return isMenuOpen;
}
