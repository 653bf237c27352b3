import { useMemo } from 'react';
import type { RunEvent } from '../../../shared/records/runEvent';
import { Button } from '../../kit/Button';
import { ChangeCounts } from '../../reading/diff/ChangeCounts';
import { summarizeFileChanges } from '../../reading/diff/touchedFiles';
import { revertedState, useRevertedChanges } from '../../reading/diff/useRevertedChanges';
import { useConversationStore } from '../../stores/conversationStore';
import { unattributedChangeCount, unattributedChangesOf } from '../../stores/fileChanges';
import { openProjectFile } from '../../stores/openProjectFile';
import { TouchedFileRow } from './TouchedFileRow';
import { UnattributedFiles } from './UnattributedFiles';
import { UndoButtons } from './UndoButtons';

/** The files that a reply has changed, with the way back. */
export function FilesTouchedCard({ events }: { readonly events: readonly RunEvent[] }) {
  const files = useMemo(() => summarizeFileChanges(events), [events]);
  const batch = useMemo(() => files.flatMap(({ changes }) => changes), [files]);
  const reverted = useRevertedChanges(batch);
  const isUndone = files.every((file) => revertedState(reverted, file) === '已撤销');
  const { reviewChangedFiles } = useConversationStore.getState();
  if (files.length === 0 && unattributedChangeCount(events) === 0) return null;
  return (
    <section className="card files-card" aria-label="本次涉及的文件">
      <header>
        {files.length === 0 ? (
          <h3 className="grow">本轮未确认到文件改动</h3>
        ) : (
          <>
            <h3>
              {isUndone ? '已撤销' : '已编辑'} {files.length} 个文件
            </h3>
            <ChangeCounts files={files} />
            <span className="grow" />
            <UndoButtons
              changes={batch}
              reverted={reverted}
              beside={unattributedChangesOf(events)}
            />
            <Button isSmall onClick={() => reviewChangedFiles(batch)}>
              审查
            </Button>
          </>
        )}
      </header>
      {files.map((file) => (
        <TouchedFileRow
          key={file.path}
          file={file}
          reverted={reverted}
          onOpen={(path) => openProjectFile(path)}
        />
      ))}
      <UnattributedFiles events={events} />
    </section>
  );
}
