import { useEffect, useState } from 'react';
import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import { withoutSkillKeys } from '../../../shared/mentions';
import { useConversationStore } from '../../stores/conversationStore';
import { startingMessage } from '../../stores/messages/messageQueue';
import { useWorkspaceStore } from '../../stores/workspaceStore';

/** Later than this, a message that shows nowhere yet would seem lost, and be written once more. */
const LATE_MS = 500;

/**
 * The message that was sent in a conversation, named by its key, and is neither in the thread nor in the
 * queue panel yet: none until it takes its time.
 */
export function useLateMessage(key: string): string | undefined {
  const sent = useWorkspaceStore(({ conversationComposerStateByKey: composers }) => {
    const { onItsWay } = composers[key] ?? {};
    return onItsWay?.isShown ? undefined : onItsWay?.instruction;
  });
  const starting = useConversationStore(
    ({ messageQueue, directMessageRunIds, runningRunTokens }) =>
      key in runningRunTokens
        ? undefined
        : startingMessage(messageQueue, directMessageRunIds, key)?.input,
  );
  const text = sent ?? starting?.instruction ?? '';
  const line = libraryMentionPlainText(withoutSkillKeys(text)) || text;
  const [late, setLate] = useState<string>();
  useEffect(() => {
    if (!line) return;
    const timer = setTimeout(() => setLate(line), LATE_MS);
    return () => {
      clearTimeout(timer);
      setLate(undefined);
    };
  }, [line]);
  return late;
}
