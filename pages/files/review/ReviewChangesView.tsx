import { ChevronDown, FileDiff, SquareArrowOutUpRight } from 'lucide-react';
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import type { ProjectFileChange } from '../../../shared/records/file';
import { withMember } from '../../../shared/withMember';
import { IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { FileKindIcon } from '../../kit/FileKindIcon';
import { Icon } from '../../kit/Icon';
import { PathName } from '../../kit/PathName';
import { ChangeCounts } from '../../reading/diff/ChangeCounts';
import { SideBySideDiff } from '../../reading/diff/SideBySideDiff';
import {
  fileActionLabel,
  groupChangesByPath,
  type TouchedFile,
} from '../../reading/diff/touchedFiles';
import { useRevertedChanges } from '../../reading/diff/useRevertedChanges';
import type { RevertedChanges } from '../../stores/fileChangeActions';
import style from './ReviewChangesView.module.css';

/** What one reply changed, file by file, to be read before deciding about it. */
export function ReviewChangesView({
  changes,
  focusPath,
  onOpenFile,
}: {
  readonly changes: readonly ProjectFileChange[];
  readonly focusPath: string | null;
  readonly onOpenFile: (path: string) => void;
}) {
  const files = useMemo(() => groupChangesByPath(changes), [changes]);
  const reverted = useRevertedChanges(changes);
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const focused = useRef<HTMLElement>(null);

  useEffect(() => {
    if (focusPath === null) return;
    setCollapsed((paths) => withMember(paths, focusPath, false));
    // The group has its full height by then.
    const frame = requestAnimationFrame(() => focused.current?.scrollIntoView({ block: 'start' }));
    return () => cancelAnimationFrame(frame);
  }, [focusPath]);

  if (files.length === 0) {
    return (
      <div className={classes('empty', style.empty)}>
        <Icon of={FileDiff} size={24} />
        <p>还没有可审查的文件变更。</p>
      </div>
    );
  }
  const open = files.filter(({ path }) => !collapsed.has(path));
  const toggle = (path: string) => setCollapsed((paths) => withMember(paths, path));
  return (
    <>
      <div className="review-head">
        <b>本次更改</b>
        <ChangeCounts files={files} />
      </div>
      <div className={classes('review-list', open.length === 1 && style.filled)}>
        {files.map((file) => (
          <FileChanges
            key={file.path}
            file={file}
            isOpen={!collapsed.has(file.path)}
            isAlone={open.length === 1 && open[0] === file}
            {...(file.path === focusPath && { focused })}
            reverted={reverted}
            onToggle={() => toggle(file.path)}
            onOpenFile={() => onOpenFile(file.path)}
          />
        ))}
      </div>
    </>
  );
}

function FileChanges({
  file,
  isOpen,
  isAlone,
  focused,
  reverted,
  onToggle,
  onOpenFile,
}: {
  readonly file: TouchedFile;
  readonly isOpen: boolean;
  /** The only open one has all the room there is. */
  readonly isAlone: boolean;
  /** Given where this file is to be seen first. */
  readonly focused?: RefObject<HTMLElement | null>;
  readonly reverted: RevertedChanges;
  readonly onToggle: () => void;
  readonly onOpenFile: () => void;
}) {
  const { path, changes } = file;
  return (
    <section
      ref={focused}
      data-path={path}
      className={classes('review-file', focused && 'is-focus-path', isAlone && style.alone)}
    >
      <header>
        <IconButton
          icon={ChevronDown}
          title={isOpen ? '折叠文件变更' : '展开文件变更'}
          isSmall
          aria-expanded={isOpen}
          className={classes(style.toggle, !isOpen && style.turned)}
          onClick={onToggle}
        />
        <FileKindIcon path={path} />
        <PathName path={path} />
        <ChangeCounts files={[file]} />
        <span className="grow" />
        {changes.some(({ action }) => action !== 'delete') && (
          <IconButton
            icon={SquareArrowOutUpRight}
            iconSize={15}
            title="打开文件"
            onClick={onOpenFile}
          />
        )}
      </header>
      {isOpen &&
        changes.map((change) => (
          <OneChange key={change.id} change={change} isAlone={isAlone} reverted={reverted} />
        ))}
    </section>
  );
}

function OneChange({
  change: { id, action, status, diff, previousContent, nextContent },
  isAlone,
  reverted,
}: {
  readonly change: ProjectFileChange;
  readonly isAlone: boolean;
  readonly reverted: RevertedChanges;
}) {
  const hasText = [diff, previousContent, nextContent].some((text) => text !== undefined);
  return (
    <>
      <div className="review-what">
        <span className="tag">{fileActionLabel(action)}</span>
        {reverted.get(id) ?? status}
      </div>
      {hasText ? (
        <SideBySideDiff
          diff={diff}
          previousContent={previousContent}
          nextContent={nextContent}
          {...(isAlone && { heightClass: style.stretched })}
        />
      ) : (
        <p className={`fine ${style.none}`}>该变更没有可展示的文本 diff。</p>
      )}
    </>
  );
}
