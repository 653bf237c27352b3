import { useEffect, useMemo, useState } from 'react';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { RunEvent } from '../../../shared/records/runEvent';
import { Button } from '../../kit/Button';
import { PathName } from '../../kit/PathName';
import { ChangeCounts } from '../../reading/diff/ChangeCounts';
import { changeActionLabel, summarizeFileChanges } from '../../reading/diff/touchedFiles';
import { useConversationStore } from '../../stores/conversationStore';
import { unattributedChangeCount } from '../../stores/fileChanges';
import { openProjectFile } from '../../stores/openProjectFile';
import { useWorkspaceStore } from '../../stores/workspaceStore';

const none: ReadonlySet<string> = new Set();

/** The files in which the reply's change has been taken back, read anew whenever files may be other. */
function useRevertedFiles(batch: readonly ProjectFileChange[]): ReadonlySet<string> {
  const refreshToken = useWorkspaceStore(({ fileTreeRefreshToken }) => fileTreeRefreshToken);
  const [reverted, setReverted] = useState(none);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the token says that files may be other.
  useEffect(() => {
    let isLatest = true;
    useConversationStore
      .getState()
      .findRevertedFiles(batch)
      .then((paths) => isLatest && setReverted(paths.size > 0 ? paths : none));
    return () => {
      isLatest = false;
    };
  }, [batch, refreshToken]);
  return reverted;
}

/** The files that a reply has changed, with the way back. */
export function FilesTouchedCard({ events }: { readonly events: readonly RunEvent[] }) {
  const files = useMemo(() => summarizeFileChanges(events), [events]);
  const unattributed = useMemo(() => unattributedChangeCount(events), [events]);
  const batch = useMemo(() => files.flatMap(({ changes }) => changes), [files]);
  const reverted = useRevertedFiles(batch);
  const undone = batch.filter(({ path }) => reverted.has(path));
  const standing = batch.filter(({ path }) => !reverted.has(path));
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
            {undone.length > 0 && (
              <Button tone="quiet" isSmall onClick={() => applyChangedFiles(undone)}>
                重新应用
              </Button>
            )}
            {standing.length > 0 && (
              <Button tone="quiet" isSmall onClick={() => revertChangedFiles(standing)}>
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
          <PathName path={file.path} className="grow" />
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
