import { ChevronDown, ChevronRight } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { RunEvent } from '../../../shared/records/runEvent';
import { Icon } from '../../kit/Icon';
import { groupChangesByPath } from '../../reading/diff/touchedFiles';
import { useRevertedChanges } from '../../reading/diff/useRevertedChanges';
import { useConversationStore } from '../../stores/conversationStore';
import { unattributedChangeCount, unattributedChangesOf } from '../../stores/fileChanges';
import { TouchedFileRow } from './TouchedFileRow';
import { UndoButtons } from './UndoButtons';

/** Files that may be the work of another conversation or program: a line that unfolds into their names. */
export function UnattributedFiles({ events }: { readonly events: readonly RunEvent[] }) {
  const [isOpen, setIsOpen] = useState(false);
  const known = useMemo(() => unattributedChangesOf(events), [events]);
  const files = useMemo(() => groupChangesByPath(isOpen ? known : []), [known, isOpen]);
  const changes = useMemo(() => files.flatMap((file) => file.changes), [files]);
  const reverted = useRevertedChanges(changes);
  const { reviewChangedFiles } = useConversationStore.getState();

  const count = unattributedChangeCount(events);
  if (count === 0) return null;
  const words = `另有 ${count} 个文件在同一时间窗内被改动，归属无法确认，未计入。`;
  // An older record has no more than their number.
  if (known.length === 0) return <p className="files-row faint">{words}</p>;
  return (
    <>
      <div className="files-row">
        <button
          type="button"
          className="grow faint"
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        >
          <Icon of={isOpen ? ChevronDown : ChevronRight} size={12} />
          {words}
        </button>
        {files.length > 1 && (
          <UndoButtons changes={changes} reverted={reverted} isUnattributed isAll />
        )}
      </div>
      {files.map((file) => (
        <TouchedFileRow
          key={file.path}
          file={file}
          reverted={reverted}
          isUnattributed
          onOpen={(path) => reviewChangedFiles(changes, path)}
        />
      ))}
    </>
  );
}
