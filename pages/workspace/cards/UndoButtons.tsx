import type { ProjectFileChange } from '../../../shared/records/file';
import { Button } from '../../kit/Button';
import { useConversationStore } from '../../stores/conversationStore';
import type { RevertedChanges } from '../../stores/fileChangeActions';
import type { FileChangeBatch } from '../../stores/fileChanges';

/**
 * The way back for what stands of the changes, and the way there again for what was taken back. Of
 * several files at once, those stay out to which another run has written as well.
 */
export function UndoButtons({
  changes,
  reverted,
  path,
  beside = [],
  isUnattributed = false,
  isAll = false,
}: {
  readonly changes: FileChangeBatch;
  readonly reverted: RevertedChanges;
  /** The one file that they are about. */
  readonly path?: string;
  /** What the reply may have changed as well, and has buttons of its own. */
  readonly beside?: FileChangeBatch;
  readonly isUnattributed?: boolean;
  readonly isAll?: boolean;
}) {
  const { applyChangedFiles, revertChangedFiles } = useConversationStore.getState();
  const isMeant = (change: ProjectFileChange) => path !== undefined || !change.hasOtherWriter;
  // What a later reply has moved would come to stand in two places.
  const isUndone = ({ id }: ProjectFileChange) =>
    reverted.has(id) && reverted.get(id) !== '后来移走';
  const undone = changes.filter((change) => isMeant(change) && isUndone(change));
  const isStanding = (change: ProjectFileChange) => isMeant(change) && !reverted.has(change.id);
  const standing = changes.filter(isStanding);
  const leftOut = changes.filter((change) => !isMeant(change));
  const rest = changes.filter((change) => !isStanding(change));
  const others = path === undefined ? [...rest, ...beside] : [];
  const button = (verb: string, onClick: () => void) => (
    <Button tone="quiet" isSmall aria-label={path && `${verb} ${path}`} onClick={onClick}>
      {isAll && '全部'}
      {verb}
    </Button>
  );
  return (
    <>
      {undone.length > 0 && button('重新应用', () => applyChangedFiles(undone))}
      {standing.length > 0 &&
        button('撤销', () => revertChangedFiles(standing, { leftOut, others, isUnattributed }))}
    </>
  );
}
