import { Search, Trash2, X } from 'lucide-react';
import {
  type KeyboardEvent,
  type SyntheticEvent,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { parentPath } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { projectCapabilities } from '../../cloud/cloudIds';
import { IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { ContextMenu, MenuItem } from '../../kit/Menu';
import { useOneStop } from '../../kit/oneStop';
import { ResizeHandle } from '../../kit/ResizeHandle';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { deleteRequest } from './deleteRequest';
import { useDropCopy } from './dropCopy';
import { EntryButton } from './EntryButton';
import style from './FileTree.module.css';
import { treeRows, withUnopened } from './treeRows';
import { useFileTree } from './useFileTree';
import { useHidingByPress } from './useHidingByPress';
import { useVisibleRows } from './useVisibleRows';

const openEntry = (entry: ProjectFileEntry) =>
  useConversationStore
    .getState()
    .openFile(entry)
    .catch((error) => toast.error(errorText(error, `无法打开 ${entry.path}`)));

const FIRST_ROW = '.tree-row';

/** The arrows go from the filter into the rows, from row to row, and open and close folders. */
function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  const { currentTarget: tree, target: row } = event;
  if (!(row instanceof HTMLElement) || event.nativeEvent.isComposing) return;
  const isFilter = row.matches('input');
  if (!isFilter && !row.matches('.tree-row')) return;
  const isOpen = row.getAttribute('aria-expanded');
  const next = {
    ArrowDown: isFilter ? tree.querySelector(FIRST_ROW) : row.nextElementSibling,
    ArrowUp: row.previousElementSibling?.matches('.tree-row')
      ? row.previousElementSibling
      : tree.querySelector('input'),
  }[event.key];
  if (next instanceof HTMLElement) next.focus();
  else if (event.key === 'ArrowRight' && isOpen === 'false') row.click();
  else if (event.key === 'ArrowLeft' && isOpen === 'true') row.click();
  else return;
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
  const openPath = useWorkspaceStore(({ selectedFile }) => selectedFile?.path);
  const [chosen, setChosen] = useState<ProjectFileEntry>();
  const ask = useConversationStore((store) => store.ask);
  const own = useRef<HTMLElement>(null);
  const isMenuOpen = useHidingByPress(own, isVisible, onHide);

  const files = useConversationStore(({ referenceFiles }) => referenceFiles);
  const isFiltered = filter.trim() !== '';
  const searched = useMemo(
    () => (isFiltered ? { ...tree, listings: withUnopened(tree.listings, files) } : tree),
    [tree, files, isFiltered],
  );
  const rows = useMemo(() => treeRows(searched, filter), [searched, filter]);
  const list = useRef<HTMLDivElement>(null);
  const visible = useVisibleRows(list, rows.length);

  const { leaveBackwards, ...stop } = useOneStop(
    (rowList) =>
      rowList.querySelector<HTMLElement>('[aria-current]') ?? rowList.querySelector(FIRST_ROW),
  );
  /** Whoever closes the tree by key stands at the switch that opens it again. */
  const leave = () => {
    document.querySelector<HTMLElement>('[data-tree-switch]')?.focus();
    onHide();
  };

  /** The entry whose row an event comes from. */
  const entryBelow = ({ target }: SyntheticEvent): ProjectFileEntry | undefined => {
    const path = target instanceof Element && target.closest<HTMLElement>('.tree-row')?.title;
    const row = rows.find(
      (candidate) => candidate.kind === 'entry' && candidate.entry.path === path,
    );
    return row?.kind === 'entry' ? row.entry : undefined;
  };
  const { dropFolder, dropping } = useDropCopy(
    projectId,
    (event) => {
      const entry = entryBelow(event);
      return entry?.kind === 'file' ? parentPath(entry.path) : (entry?.path ?? '');
    },
    refresh,
  );
  const isDropTarget = ({ kind, path }: ProjectFileEntry) =>
    Boolean(dropFolder) && dropFolder === (kind === 'directory' ? path : parentPath(path));

  const rootError = tree.errors.get('');
  const entries = (
    // biome-ignore lint/a11y/noStaticElementInteractions: its rows are buttons.
    <div
      ref={list}
      className={classes('tree-rows', dropFolder === '' && style.dropRoot)}
      {...stop}
      onKeyDown={leaveBackwards}
      onClick={(event) => {
        const entry = entryBelow(event);
        if (entry?.kind === 'directory') toggle(entry.path);
        else if (entry) void openEntry(entry);
      }}
      onContextMenu={(event) => {
        const entry = entryBelow(event);
        if (entry && projectCapabilities(projectId).editFiles) setChosen(entry);
        else event.preventDefault();
      }}
      {...dropping}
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
          <EntryButton
            key={row.entry.path}
            entry={row.entry}
            depth={row.depth}
            isOpen={tree.expanded.has(row.entry.path) || isFiltered}
            isLoading={tree.loading.has(row.entry.path)}
            isCurrent={row.entry.path === openPath}
            isDropTarget={isDropTarget(row.entry)}
          />
        ),
      )}
      <div style={{ height: visible.below }} />
      {rows.length === 0 && !rootError && tree.listings.has('') && (
        <p className={style.none}>没有匹配的文件。</p>
      )}
    </div>
  );
  return (
    <aside
      ref={own}
      className={classes('tree', style.tree, !isVisible && style.hidden)}
      style={{ width }}
      aria-label="文件列表"
      inert={!isVisible}
      onKeyDown={(event) => {
        // The keys of a menu over the tree are its own.
        if (!event.currentTarget.contains(event.target as Node)) return;
        if (event.key === 'Escape' && !event.nativeEvent.isComposing) leave();
        else moveByKey(event);
      }}
    >
      <ResizeHandle
        label="调整文件树宽度"
        isHidden={!isVisible}
        offset={{ left: -5 }}
        width={width}
        onDrag={() => (distance) => onResize(width - distance)}
      />
      <Filter />
      <ContextMenu
        target={entries}
        onOpenChange={(isOpen) => {
          isMenuOpen.current = isOpen;
        }}
      >
        <MenuItem
          icon={Trash2}
          isDanger
          onSelect={() => {
            if (chosen) ask(deleteRequest(projectId, chosen, { refresh, forget }));
          }}
        >
          删除
        </MenuItem>
      </ContextMenu>
    </aside>
  );
}

function Filter() {
  const filter = useWorkspaceStore(({ searchQuery }) => searchQuery);
  const setFilter = useWorkspaceStore((workspace) => workspace.setSearchQuery);
  const signal = useWorkspaceStore(({ searchFocusSignal }) => searchFocusSignal);
  const field = useRef<HTMLInputElement>(null);
  // The search shortcut leads here.
  useEffect(() => {
    if (signal === 0) return;
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [signal]);
  return (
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
        {filter && <IconButton icon={X} title="清空搜索框" isSmall onClick={() => setFilter('')} />}
      </label>
    </div>
  );
}
