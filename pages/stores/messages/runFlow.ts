import type { ConversationStoreAccess } from '../conversationState';
import type { ConversationThreads } from './conversationThreads';
import type { PetState } from './petState';
import type { RunPresentationController } from './presentation/runPresentation';
import type { ThreadScrollController } from './threadScroll';

/** What the stages of a message share. Each stage stands in a file of its own. */
export interface RunFlow extends ConversationStoreAccess {
  readonly threads: ConversationThreads;
  readonly presentation: RunPresentationController;
  readonly scroll: ThreadScrollController;
  readonly pet: PetState;
  /** The conversation that is shown, or the selected project's new one. */
  readonly currentKey: () => string | null;
  /** Why this page holds a conversation back, beyond what the host says. */
  readonly pauseReasons: Map<string, string>;
}
