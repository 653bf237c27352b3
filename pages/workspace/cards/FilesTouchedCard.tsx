import { useMemo } from 'react';
import type { RunEvent } from '../../../shared/records/runEvent';
import { Button } from '../../kit/Button';
import { ChangeCounts } from '../../reading/diff/ChangeCounts';
import { useConversationStore } from '../../stores/conversationStore';
import {
  changeActionLabel,
  fileChangeBatchKey,
  summarizeFileChanges,
  unattributedChangeCount,
} from '../../stores/fileChanges';
import { openProjectFile } from '../../stores/openProjectFile';

/** The files that a reply has changed, with the way back. */
export function FilesTouchedCard({ events }: { readonly events: readonly RunEvent[] }) {
  const files = useMemo(() => summarizeFileChanges(events), [events]);
  const unattributed = useMemo(() => unattributedChangeCount(events), [events]);
  const batch = useMemo(() => files.flatMap(({ changes }) => changes), [files]);
  const isReverted = useConversationStore(
    ({ revertedFileChangeBatchKeys: keys }) =>
      keys.size > 0 && batch.length > 0 && keys.has(fileChangeBatchKey(batch)),
  );
  const { applyChangedFiles, revertChangedFiles, reviewChangedFiles } =
    useConversationStore.getState();
  if (files.length === 0 && unattributed === 0) return null;
  return (
    <section className="card files-card" aria-label="本次涉及的文件">
      <header>
        {files.length === 0 ? (
          <h3>本轮未确认到文件改动</h3>
        ) : (
          <>
            <h3>已编辑 {files.length} 个文件</h3>
            <ChangeCounts files={files} />
            <span className="grow" />
            {isReverted ? (
              <Button tone="quiet" isSmall onClick={() => applyChangedFiles(batch)}>
                重新应用
              </Button>
            ) : (
              <Button tone="quiet" isSmall onClick={() => revertChangedFiles(batch)}>
                撤销
              </Button>
            )}
            <Button isSmall onClick={() => reviewChangedFiles(batch)}>
              审查
            </Button>
          </>
        )}
      </header>
      {files.map((file) => (
        <button
          type="button"
          className="files-row"
          key={file.path}
          title={file.path}
          onClick={() => openProjectFile(file.path)}
        >
          <span className="what">{changeActionLabel(file)}</span>
          <span className="cut grow">{file.path}</span>
          <ChangeCounts files={[file]} />
        </button>
      ))}
      {unattributed > 0 && (
        <p className="files-row faint">
          另有 {unattributed} 个文件在同一时间窗内被改动，归属无法确认，未计入。
        </p>
      )}
    </section>
  );
}
