import { useEffect, useState } from 'react';
import type { ProjectFileChange } from '../../../shared/records/file';
import { useConversationStore } from '../../stores/conversationStore';
import type { RevertedFiles } from '../../stores/fileChangeActions';
import { useWorkspaceStore } from '../../stores/workspaceStore';

const none: RevertedFiles = new Map();

/** What has become of the changes that do not stand any more, read anew whenever files may be other. */
export function useRevertedFiles(batch: readonly ProjectFileChange[]): RevertedFiles {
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
