import { useState } from 'react';
import { conversationKey } from '../../shared/conversationKey';
import type { ConversationStoreState } from '../stores/conversationState';
import { useConversationStore } from '../stores/conversationStore';
import { isPlaceholder } from '../stores/messages/threadMessage';
import { useWorkspaceStore } from '../stores/workspaceStore';
import { hasPendingAskUser, latestAskUserRequest } from './cards/questions';

/** The reply of the selected conversation, while it waits for its author to answer a question. */
export function askingReply({
  isGenerating,
  messages,
}: Pick<ConversationStoreState, 'isGenerating' | 'messages'>) {
  const reply = isGenerating ? messages.findLast(isPlaceholder) : undefined;
  return hasPendingAskUser(reply?.events) ? reply : undefined;
}

/**
 * Tells those who do not see the thread that the agent asks them something, or has come to its end. It
 * stands beside all pages: what is said in a covered conversation nobody hears.
 */
export function SpokenNews() {
  const key = useWorkspaceStore(({ selectedProjectId, selectedConversationId }) =>
    conversationKey(selectedProjectId ?? '', selectedConversationId),
  );
  const isGenerating = useConversationStore((store) => store.isGenerating);
  const question = useConversationStore(
    (store) => latestAskUserRequest(askingReply(store)?.events)?.questions[0]?.question,
  );
  const isAskedElsewhere = useConversationStore(({ askUserPendingRunKeys }) =>
    [...askUserPendingRunKeys].some((asking) => asking !== key),
  );
  const [ranIn, setRanIn] = useState('');
  const runsIn = isGenerating || ranIn === key ? key : '';
  if (runsIn !== ranIn) setRanIn(runsIn);
  return (
    <p className="sr" role="status">
      {question && `等待你的回复：${question}`}
      {!question && isAskedElsewhere && '另一个对话等待你的回复'}
      {!question && !isAskedElsewhere && runsIn && !isGenerating && '有新回复'}
    </p>
  );
}
