import type { ConversationQueueSnapshot } from './records/messageQueue';

export const emptyConversationQueue = (): ConversationQueueSnapshot => ({
  revision: 0,
  messages: [],
  paused: {},
});
