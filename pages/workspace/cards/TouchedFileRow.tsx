import { PathName } from '../../kit/PathName';
import { ChangeCounts } from '../../reading/diff/ChangeCounts';
import { changeActionLabel, type TouchedFile } from '../../reading/diff/touchedFiles';
import { revertedState } from '../../reading/diff/useRevertedChanges';
import type { RevertedChanges } from '../../stores/fileChangeActions';
import { UndoButtons } from './UndoButtons';

/** A changed file in one line, with what can be done to it alone. */
export function TouchedFileRow({
  file,
  reverted,
  isUnattributed = false,
  onOpen,
}: {
  readonly file: TouchedFile;
  readonly reverted: RevertedChanges;
  readonly isUnattributed?: boolean;
  readonly onOpen: (path: string) => void;
}) {
  const { path, changes } = file;
  const isShared = changes.some((change) => change.hasOtherWriter);
  const state = revertedState(reverted, file);
  const isGarbled = changes.some((change) => change.isGarbled);
  return (
    <div className="files-row">
      <button type="button" className="grow" title={path} onClick={() => onOpen(path)}>
        <span className="what">{state ?? changeActionLabel(file)}</span>
        <PathName path={path} className="grow" />
        {isShared && <span className="tag">另一对话也写过</span>}
        {isGarbled && !state && (
          <span
            className="tag tag-warning"
            title="这个文件不再是 UTF-8 编码。撤销会恢复原来的文字。"
          >
            可能成了乱码
          </span>
        )}
        <ChangeCounts files={[file]} />
      </button>
      {(isShared || isUnattributed) && (
        <UndoButtons {...{ changes, reverted, path, isUnattributed }} />
      )}
    </div>
  );
}
