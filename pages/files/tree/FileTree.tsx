import { Trash2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { parentPath } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { projectCapabilities } from '../../cloud/cloudIds';
import { classes } from '../../kit/classes';
import { ContextMenu, MenuItem } from '../../kit/Menu';
import { ResizeHandle } from '../../kit/ResizeHandle';
import { useConversationStore } from '../../stores/conversationStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import type { FoundLine } from '../foundLine';
import { deleteRequest } from './deleteRequest';
import { useDropCopy } from './dropCopy';
import style from './FileTree.module.css';
import { moveByKey } from './moveByKey';
import { TextSearch, useTextSearch } from './TextSearch';
import { TreeFilter } from './TreeFilter';
import { entryBelow, TreeRows, useTreeRows } from './TreeRows';
import { useFileTree } from './useFileTree';
import { useHidingByPress } from './useHidingByPress';

/** The project's files, floating over the document. */
export function FileTree({
  projectId,
  width,
  onResize,
  isVisible,
  onHide,
  onFound,
}: {
  readonly projectId: string;
  readonly width: number;
  readonly onResize: (width: number) => void;
  readonly isVisible: boolean;
  readonly onHide: () => void;
  /** A document was opened for a line of it. */
  readonly onFound: (line: FoundLine) => void;
}) {
  const filter = useWorkspaceStore(({ searchQuery }) => searchQuery);
  const openPath = useWorkspaceStore(({ selectedFile }) => selectedFile?.path);
  const files = useFileTree(projectId, openPath);
  const { refresh, forget } = files;
  const { rows, isFiltered } = useTreeRows(files, filter);
  const { isOffered, isSearching, search } = useTextSearch(projectId, filter);
  const [chosen, setChosen] = useState<ProjectFileEntry>();
  const ask = useConversationStore((store) => store.ask);
  const own = useRef<HTMLElement>(null);
  const isMenuOpen = useHidingByPress(own, isVisible, onHide);

  /** Whoever closes the tree by key stands at the switch that opens it again. */
  const leave = () => {
    document.querySelector<HTMLElement>('[data-tree-switch]')?.focus();
    onHide();
  };

  const { dropFolder, dropping } = useDropCopy(
    projectId,
    (event) => {
      const entry = entryBelow(rows, event);
      return entry?.kind === 'file' ? parentPath(entry.path) : (entry?.path ?? '');
    },
    refresh,
  );
  const isDropTarget = ({ kind, path }: ProjectFileEntry) =>
    Boolean(dropFolder) && dropFolder === (kind === 'directory' ? path : parentPath(path));

  const entries = (
    <TreeRows
      files={files}
      rows={rows}
      isFiltered={isFiltered}
      openPath={openPath}
      isDropTarget={isDropTarget}
      className={classes('tree-rows', dropFolder === '' && style.dropRoot)}
      onContextMenu={(event) => {
        const entry = entryBelow(rows, event);
        if (entry && projectCapabilities(projectId).editFiles) setChosen(entry);
        else event.preventDefault();
      }}
      {...dropping}
    >
      {isOffered && <TextSearch isSearching={isSearching} onSearch={search} onFound={onFound} />}
    </TreeRows>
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
        // Those of an input method choose its words.
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Escape') {
          // A question of the agent's takes every Escape that nobody else has wanted.
          event.preventDefault();
          leave();
        } else if (event.key === 'Enter' && event.target instanceof HTMLInputElement) search();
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
      <Filter isVisible={isVisible} />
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

/** The last call for the focus that was followed: whoever comes back to the workspace has not searched. */
let followedSignal = 0;

function Filter({ isVisible }: { readonly isVisible: boolean }) {
  const filter = useWorkspaceStore(({ searchQuery }) => searchQuery);
  const setFilter = useWorkspaceStore((workspace) => workspace.setSearchQuery);
  const signal = useWorkspaceStore(({ searchFocusSignal }) => searchFocusSignal);
  const field = useRef<HTMLInputElement>(null);
  // The search shortcut leads here.
  useEffect(() => {
    if (signal === followedSignal || !isVisible) return;
    followedSignal = signal;
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [signal, isVisible]);
  return <TreeFilter field={field} value={filter} onChange={setFilter} clearTitle="清空搜索框" />;
}
