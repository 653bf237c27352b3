import { libraryMention } from '../../../shared/libraryMentions';
import { platformLabel } from '../../../shared/platformLabel';
import type { RankBook } from '../../../shared/records/rankedBook';
import { useConversationStore } from '../../stores/conversationStore';
import { sendPromptToComposer } from '../../stores/sendPromptToComposer';
import { useWorkspaceStore } from '../../stores/workspaceStore';

/** Names the book in a new conversation, below whatever the author has begun to write there. */
export function quoteBook({ title, platform, category }: RankBook): void {
  const { selectedConversationId, openNewSheet } = useWorkspaceStore.getState();
  if (selectedConversationId) openNewSheet();
  // By the mention in front the agent gets the address of the book's skeleton.
  sendPromptToComposer(
    `${libraryMention(title)} 请参考《${title}》（${platformLabel(platform)} · ${category}）：先读它的骨架目录，再按这一轮要做的事取其中一段。`,
  );
  // The composer takes the focus first, and gets it back when the notice closes.
  setTimeout(() =>
    useConversationStore.getState().showNotice('已引用这本书', `《${title}》已放进对话输入框。`),
  );
}
