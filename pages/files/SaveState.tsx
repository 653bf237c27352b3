import { Check, Lock, TriangleAlert } from 'lucide-react';
import { Button } from '../kit/Button';
import { Icon, Spinner } from '../kit/Icon';
import { useConversationStore } from '../stores/conversationStore';
import style from './SaveState.module.css';
import type { SaveStatus } from './useAutosave';

const words = {
  pending: ['待保存', '即将自动保存'],
  saving: ['保存中', '正在自动保存'],
  saved: ['已自动保存', '文件已自动保存'],
} as const;

function SaveChip({
  status,
  isHeldBack,
}: {
  readonly status: SaveStatus;
  readonly isHeldBack: boolean;
}) {
  if (status.kind === 'idle') return null;
  if (status.kind === 'error') {
    return (
      <span className="file-chip is-danger" title={status.reason} role="alert">
        <Icon of={TriangleAlert} size={12} />
        保存失败
      </span>
    );
  }
  if (isHeldBack) {
    return status.kind !== 'saved' && <span className="file-chip">{words.pending[0]}</span>;
  }
  const [label, explanation] = words[status.kind];
  return (
    <span className={`file-chip ${style.quiet}`} title={explanation}>
      {status.kind === 'saved' ? <Icon of={Check} size={12} /> : <Spinner size={12} />}
      {label}
    </span>
  );
}

/** Says of a document that it can only be read, and why. */
export function ReadOnlyChip({ reason }: { readonly reason: string }) {
  return (
    <div className="file-chips">
      <span className="file-chip" title={reason}>
        <Icon of={Lock} size={12} />
        只读
      </span>
    </div>
  );
}

/** Someone else has written to the file: the author says which of the two texts is to stay. */
function ChangedChip() {
  const { adoptPendingDiskFile, saveSelectedFile } = useConversationStore.getState();
  return (
    <span
      className={`file-chip ${style.changed}`}
      role="status"
      title="磁盘上的文件有了别的改动，你的修改还在这里，没有写入。「保留我的」写入你的内容，「载入」换成磁盘上的内容。"
      // The author writes on where the caret stands.
      onMouseDown={(event) => event.preventDefault()}
    >
      <Icon of={TriangleAlert} size={12} />
      磁盘文件已更新
      {/* What went wrong has been told by the time this fails. */}
      <Button tone="quiet" isSmall onClick={() => saveSelectedFile().catch(() => {})}>
        保留我的
      </Button>
      <Button tone="quiet" isSmall onClick={() => void adoptPendingDiskFile()}>
        载入
      </Button>
    </span>
  );
}

/** Where the open document stands between the screen and the disk. */
export function SaveState({
  status,
  isChangedOnDisk,
}: {
  readonly status: SaveStatus;
  readonly isChangedOnDisk: boolean;
}) {
  return (
    <div className="file-chips">
      {isChangedOnDisk && <ChangedChip />}
      <SaveChip status={status} isHeldBack={isChangedOnDisk} />
    </div>
  );
}
