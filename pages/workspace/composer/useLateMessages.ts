import { useEffect, useState } from 'react';
import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import { useConversationStore } from '../../stores/conversationStore';
import { startingMessage } from '../../stores/messages/messageQueue';
import { type OnItsWay, useWorkspaceStore } from '../../stores/workspaceStore';

/** Later than this, a message that shows nowhere yet would seem lost, and be written once more. */
const LATE_MS = 500;

const lineOf = (text: string) => libraryMentionPlainText(text) || text;

const none: readonly OnItsWay[] = [];

/**
 * The messages that were sent in a conversation, named by its key, and are neither in the thread nor in the
 * queue panel yet: none until they take their time.
 */
export function useLateMessages(key: string): readonly string[] {
  const sent = useWorkspaceStore(
    ({ conversationComposerStateByKey: composers }) => composers[key]?.onItsWay ?? none,
  );
  const starting = useConversationStore(
    ({ messageQueue, directMessageRunIds, runningRunTokens }) =>
      key in runningRunTokens
        ? undefined
        : startingMessage(messageQueue, directMessageRunIds, key)?.input.instruction,
  );
  const hidden = sent.flatMap(({ instruction, isShown }) => (isShown ? [] : instruction));
  const lines = [...new Set([...(starting ? [starting] : []), ...hidden].map(lineOf))];
  const isWaiting = lines.length > 0;
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setTimeout(() => setIsLate(true), LATE_MS);
    return () => {
      clearTimeout(timer);
      setIsLate(false);
    };
  }, [isWaiting]);
  return isLate ? lines : [];
}
