import { conversationKey } from './conversationKey';
import type { ConversationQueueSnapshot, QueuedMessage } from './records/messageQueue';

/** One name within its work for what the author makes of a message that still waits. */
export const editKey = ({ id, input }: QueuedMessage): string =>
  conversationKey(input.projectId, id);

export const emptyConversationQueue = (): ConversationQueueSnapshot => ({
  revision: 0,
  messages: [],
  paused: {},
});
