import { Image, X } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { baseName, parentPath } from '../../../shared/paths';
import type { RunReference } from '../../../shared/records/run';
import { IconButton } from '../../kit/Button';
import { FileKindIcon } from '../../kit/FileKindIcon';
import { Icon } from '../../kit/Icon';
import { useProjectImage } from '../../reading/ProjectImage';
import { externalReferenceKey } from '../../stores/externalReferences';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { lineRangeLabel } from './labels';

function Thumbnail({ projectId, path }: { readonly projectId: string; readonly path?: string }) {
  const { url } = useProjectImage(projectId, path);
  return (
    <span className="thumb">
      {url ? <img src={url} alt="" width={48} /> : <Icon of={Image} className="k-image" />}
    </span>
  );
}

function ChipContent({
  reference,
  projectId,
}: {
  readonly reference: RunReference;
  readonly projectId: string;
}) {
  const { kind, label, path, width, height, comment, content } = reference;
  const place = path || label;
  if (kind === 'image') {
    return (
      <>
        <Thumbnail projectId={projectId} path={path} />
        <span className="cut">
          {label}
          <small className="num">{width && height ? `${width}×${height}` : '图片'}</small>
        </span>
      </>
    );
  }
  if (kind === 'selection') {
    return (
      <>
        <FileKindIcon path={place} />
        <span className="cut">
          {baseName(place)} {lineRangeLabel(reference)}
          {comment && <small className="cut">{comment}</small>}
          {content && <small className="cut">{content}</small>}
        </span>
      </>
    );
  }
  return (
    <>
      <FileKindIcon path={place} />
      <span className="cut">{baseName(label)}</span>
      <span className="cut faint">{parentPath(place)}</span>
    </>
  );
}

const REMOVE: Partial<Record<RunReference['kind'], string>> = {
  image: '移除图片',
  selection: '移除引用',
};

/** What goes with the message beside its words. */
export function ReferenceChips({ projectId }: { readonly projectId: string }) {
  const references = useWorkspaceStore(({ externalReferences }) => externalReferences);
  const remove = useWorkspaceStore((workspace) => workspace.removeExternalReference);
  const list = useRef<HTMLDivElement>(null);
  const shown = useRef(0);
  useLayoutEffect(() => {
    // Only one or two fit: what was just added would lie out of sight.
    if (references.length > shown.current) list.current?.scrollTo(0, list.current.scrollHeight);
    shown.current = references.length;
  }, [references.length]);
  if (references.length === 0) return null;
  return (
    <div ref={list} className="composer-refs">
      {references.map((reference) => {
        const { kind, path, content } = reference;
        const key = externalReferenceKey(reference);
        return (
          <span
            className={kind === 'external-file' ? 'chip' : 'chip chip-tall'}
            key={key}
            title={kind === 'selection' ? content : path}
          >
            <ChipContent reference={reference} projectId={projectId} />
            <IconButton
              icon={X}
              iconSize={12}
              title={REMOVE[kind] ?? '移除附件'}
              onClick={() => remove(key)}
            />
          </span>
        );
      })}
    </div>
  );
}
