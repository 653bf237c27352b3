import { Paperclip } from 'lucide-react';
import { baseName, parentPath } from '../../../shared/paths';
import type { RunReference } from '../../../shared/records/run';
import { FileKindIcon } from '../../kit/FileKindIcon';
import { Icon } from '../../kit/Icon';
import { ProjectImage } from '../../reading/ProjectImage';
import { useConversationStore } from '../../stores/conversationStore';
import { externalReferenceKey, isAttachment } from '../../stores/externalReferences';
import { lineRangeLabel } from '../composer/labels';
import style from './AttachmentChips.module.css';

function Chip({ reference }: { readonly reference: RunReference }) {
  const projectId = useConversationStore(({ selectedProject }) => selectedProject?.id ?? '');
  const { kind, label, path, comment, content } = reference;
  const place = path || label;
  if (kind === 'image' && path) {
    return (
      <div className={style.image}>
        <ProjectImage projectId={projectId} path={path} alt={label} />
      </div>
    );
  }
  if (kind === 'selection') {
    return (
      <span className={`chip ${style.selection}`} title={content}>
        <FileKindIcon path={place} />
        <span>
          <span className={style.name}>
            {baseName(place)} <span className="faint num">{lineRangeLabel(reference)}</span>
          </span>
          {comment && <small className="cut">{comment}</small>}
          {content && <small className="cut">{content}</small>}
        </span>
      </span>
    );
  }
  return (
    <span className="chip" title={path}>
      <Icon of={Paperclip} size={12} />
      <FileKindIcon path={place} />
      <span className="cut">{baseName(label)}</span>
      <span className="cut faint">{parentPath(place)}</span>
    </span>
  );
}

/** What the author had attached to a message. */
export function AttachmentChips({
  references = [],
}: {
  readonly references?: readonly RunReference[];
}) {
  const attached = references.filter(isAttachment);
  if (attached.length === 0) return null;
  return (
    <div className={style.chips}>
      {attached.map((reference) => (
        <Chip key={externalReferenceKey(reference)} reference={reference} />
      ))}
    </div>
  );
}
