import { useEffect, useState } from 'react';
import type { ProjectFileChange } from '../../../shared/records/file';
import { useConversationStore } from '../../stores/conversationStore';
import type { RevertedChanges } from '../../stores/fileChangeActions';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import type { TouchedFile } from './touchedFiles';

const none: RevertedChanges = new Map();

/** What has become of a file in which nothing stands any more that was done to it. */
export const revertedState = (reverted: RevertedChanges, { changes }: TouchedFile) =>
  changes.every(({ id }) => reverted.has(id)) ? reverted.get(changes.at(-1)?.id ?? '') : undefined;

/** What has become of the changes that do not stand any more, read anew whenever files may be other. */
export function useRevertedChanges(batch: readonly ProjectFileChange[]): RevertedChanges {
  const refreshToken = useWorkspaceStore(({ fileTreeRefreshToken }) => fileTreeRefreshToken);
  const [reverted, setReverted] = useState(none);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the token says that files may be other.
  useEffect(() => {
    let isLatest = true;
    useConversationStore
      .getState()
      .findRevertedChanges(batch)
      .then((paths) => isLatest && setReverted(paths.size > 0 ? paths : none));
    return () => {
      isLatest = false;
    };
  }, [batch, refreshToken]);
  return reverted;
}
