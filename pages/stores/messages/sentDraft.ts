import { conversationKey } from '../../../shared/conversationKey';
import { useWorkspaceStore } from '../workspaceStore';

/** The text of a message that is on its way. */
export interface SentDraft {
  readonly text: string;
  /** The queue has it: of the draft only what was typed since is left. */
  arrived(): void;
  /** It was not sent after all, and stands before what was typed since. */
  giveBack(): void;
}

/**
 * Empties the composer at once, so that what is typed next begins anew. Until the message has arrived
 * its text stays the stored draft of the conversation: no crash can take it.
 */
export function takeDraft(projectId: string, conversationId: string | null): SentDraft {
  const workspace = () => useWorkspaceStore.getState();
  const key = conversationKey(projectId, conversationId);
  const { instruction: text, conversationMode } = workspace();
  useWorkspaceStore.setState({ instruction: '' });

  const leave = (textBefore: string) => {
    const { selectedProjectId, selectedConversationId, instruction } = workspace();
    const isShown = selectedProjectId === projectId && selectedConversationId === conversationId;
    const { conversationComposerStateByKey: states } = workspace();
    const stored = states[key] ?? { conversationMode, instruction: '' };
    const typedSince = isShown
      ? instruction
      : stored.instruction === text
        ? ''
        : stored.instruction;
    const left = textBefore + typedSince;
    useWorkspaceStore.setState({
      ...(isShown && { instruction: left }),
      conversationComposerStateByKey: { ...states, [key]: { ...stored, instruction: left } },
    });
  };
  return { text, arrived: () => leave(''), giveBack: () => leave(text) };
}
