import type { ConversationRecord } from '../../shared/records/conversation';

const newestFirst = (a = '', b = ''): number => (a === b ? 0 : a > b ? -1 : 1);

/** Pinned conversations first, the last pinned one at the top; then by their last change. */
export const sortConversations = <C extends ConversationRecord>(list: readonly C[]): readonly C[] =>
  list.toSorted(
    (a, b) => newestFirst(a.pinnedAt, b.pinnedAt) || newestFirst(a.updatedAt, b.updatedAt),
  );
