import { useEffect, useState } from 'react';
import type { ProjectFileChange } from '../../../shared/records/file';
import { useConversationStore } from '../../stores/conversationStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';

const none: ReadonlySet<string> = new Set();

/** The files in which the change has been taken back, read anew whenever files may be other. */
export function useRevertedFiles(batch: readonly ProjectFileChange[]): ReadonlySet<string> {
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
