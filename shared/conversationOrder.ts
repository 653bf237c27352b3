import type { ConversationRecord } from './records/conversation';
import { newestFirst } from './sorting';

/** Pinned conversations first, the last pinned one at the top; then by their last change. */
export const sortConversations = (list: readonly ConversationRecord[]): ConversationRecord[] =>
  list.toSorted(
    (a, b) => newestFirst(a.pinnedAt, b.pinnedAt) || newestFirst(a.updatedAt, b.updatedAt),
  );
