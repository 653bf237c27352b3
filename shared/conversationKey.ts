const NEW_CONVERSATION = '__draft__';

/** One name for a conversation, or for the new one that a project does not have yet. */
export const conversationKey = (projectId: string, conversationId?: string | null): string =>
  `${projectId}:${conversationId || NEW_CONVERSATION}`;

export const isKeyOfProject = (key: string, projectId: string): boolean =>
  key.startsWith(`${projectId}:`);

/** What the key names; a new conversation has no id yet. */
export function conversationOfKey(key: string): {
  readonly projectId: string;
  readonly conversationId?: string;
} {
  // The ids of cloud works hold colons themselves.
  const end = /^cloud:[^:]*:[^:]*(?=:)/.exec(key)?.[0].length ?? key.lastIndexOf(':');
  const conversationId = key.slice(end + 1);
  return {
    projectId: key.slice(0, end),
    ...(conversationId !== NEW_CONVERSATION && { conversationId }),
  };
}
