import { ChevronDown, ChevronRight, FileText } from 'lucide-react';
import { type CSSProperties, useEffect, useMemo, useRef, useState } from 'react';
import { withMember } from '../../../shared/withMember';
import { moveByKey } from '../../files/tree/moveByKey';
import { Icon } from '../../kit/Icon';
import { useOneStop } from '../../kit/oneStop';
import { type ArtifactFile, type ArtifactTreeNode, buildArtifactTree } from '../model/artifacts';
import style from './tree.module.css';

/** The folders that the author has closed; all are open at first. */
export function useClosedFolders() {
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const toggle = (path: string) => setClosed(withMember(closed, path));
  return { closed, toggle };
}

interface TreeProps {
  readonly folding: ReturnType<typeof useClosedFolders>;
  readonly label: string;
  readonly files: readonly ArtifactFile[];
  readonly selectedPath: string | undefined;
  readonly onSelect: (path: string) => void;
  /** Keeps the selected file in view, wherever the author comes upon it. */
  readonly isFollowing?: boolean;
  readonly 'data-landing'?: string;
}

/** Files in their folders: one stop for the Tab key, in which the arrow keys go from row to row. */
export function ArtifactTree({
  folding: { closed, toggle },
  label,
  files,
  selectedPath,
  onSelect,
  isFollowing,
  ...rest
}: TreeProps) {
  const nodes = useMemo(() => buildArtifactTree(files), [files]);
  const tree = useRef<HTMLElement>(null);
  const { leaveBackwards, ...stop } = useOneStop(
    (rows) => rows.querySelector<HTMLElement>('[aria-current]') ?? rows.querySelector('button'),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another file is somewhere else.
  useEffect(() => {
    if (!isFollowing) return;
    tree.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [selectedPath, isFollowing]);
  const rowsOf = (node: ArtifactTreeNode, depth: number): React.ReactNode => {
    const { path, name, label: text = name, file, children } = node;
    const isOpen = !closed.has(path);
    const folderIcon = isOpen ? ChevronDown : ChevronRight;
    return [
      <button
        key={path}
        type="button"
        tabIndex={-1}
        className="tree-row"
        style={depth > 0 ? ({ '--depth': depth } as CSSProperties) : undefined}
        title={path}
        aria-current={(file && path === selectedPath) || undefined}
        aria-expanded={file ? undefined : isOpen}
        onClick={() => (file ? onSelect(path) : toggle(path))}
      >
        <Icon of={file ? FileText : folderIcon} size={15} />
        <span className="cut">{text}</span>
      </button>,
      isOpen && children.map((child) => rowsOf(child, depth + 1)),
    ];
  };
  return (
    <nav
      ref={tree}
      className={style.tree}
      aria-label={label}
      {...rest}
      {...stop}
      onKeyDown={(event) => {
        leaveBackwards(event);
        moveByKey(event);
      }}
    >
      {nodes.map((node) => rowsOf(node, 0))}
    </nav>
  );
}
