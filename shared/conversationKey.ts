/** One name for a conversation, or for the new one that a project does not have yet. */
export const conversationKey = (projectId: string, conversationId?: string | null): string =>
  `${projectId}:${conversationId || '__draft__'}`;
