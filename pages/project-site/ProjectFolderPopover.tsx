import { PanelRightClose } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { moveByKey } from '../files/tree/moveByKey';
import { openEntry } from '../files/tree/openEntry';
import { TreeFilter } from '../files/tree/TreeFilter';
import { TreeRows, useTreeRows } from '../files/tree/TreeRows';
import { useFileTree } from '../files/tree/useFileTree';
import { useHidingByPress } from '../files/tree/useHidingByPress';
import { IconButton } from '../kit/Button';
import { useWorkspaceStore } from '../stores/workspaceStore';
import style from './ProjectFolderPopover.module.css';

function Folders({
  projectId,
  onClose,
}: {
  readonly projectId: string;
  readonly onClose: () => void;
}) {
  const own = useRef<HTMLElement>(null);
  const [filter, setFilter] = useState('');
  const files = useFileTree(projectId);
  const shown = useTreeRows(files, filter);
  useHidingByPress(own, true, onClose);

  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.focus({ preventScroll: true }), []);

  useEffect(() => {
    const close = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing) return;
      event.preventDefault();
      // Whoever closes the tree by key stands at the button that opens it again.
      document.querySelector<HTMLElement>('[data-project-folder-toggle]')?.focus();
      onClose();
    };
    document.addEventListener('keydown', close);
    return () => document.removeEventListener('keydown', close);
  }, [onClose]);

  return (
    <aside
      ref={own}
      className={`tree ${style.popover}`}
      aria-label="项目文件"
      onKeyDown={moveByKey}
    >
      <TreeFilter field={field} value={filter} onChange={setFilter} clearTitle="清空筛选">
        <IconButton icon={PanelRightClose} title="收起文件树" isSmall onClick={onClose} />
      </TreeFilter>
      <TreeRows
        files={files}
        {...shown}
        onOpenFile={(entry) => {
          useWorkspaceStore.getState().setRightPanelTab('files');
          void openEntry(entry);
          onClose();
        }}
      />
    </aside>
  );
}

/** The files of the work, within reach of its overview. Each opening begins with the top folders. */
export function ProjectFolderPopover({
  open,
  projectId,
  onClose,
}: {
  readonly open: boolean;
  readonly projectId: string;
  readonly onClose: () => void;
}) {
  return open && <Folders key={projectId} projectId={projectId} onClose={onClose} />;
}
