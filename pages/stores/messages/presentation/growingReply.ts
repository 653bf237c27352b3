import { type ModelTraceItem, traceItemsOf } from '../../../../shared/records/runEvent';
import { isPlaceholder, type ThreadMessage } from '../threadMessage';
import { appendMessageEvent } from '../traceEvents';

/** What the presentation of a run needs of the store that holds the threads. */
export interface PresentationHost {
  readonly messagesOf: (key: string) => readonly ThreadMessage[];
  readonly updateMessages: (
    key: string,
    change: (messages: readonly ThreadMessage[]) => readonly ThreadMessage[],
  ) => void;
  readonly isFollowing: (key: string) => boolean;
  readonly requestScrollToBottom: (key: string) => void;
  readonly stopFollowing: (key: string) => void;
  /** Called before the reply is drawn anew, in another place. */
  readonly holdReply: (key: string) => void;
  readonly onComplete: (key: string) => void;
}

/** The reply that the run of a conversation writes into. Without one, writing changes nothing. */
export interface GrowingReply {
  find(key: string): ThreadMessage | undefined;
  write(key: string, change: (message: ThreadMessage) => ThreadMessage): void;
  items(key: string): readonly ModelTraceItem[];
  writeItem(key: string, at: string, item: ModelTraceItem): void;
}

/** One kind of content that appears step by step, in any number of conversations. */
export interface Unrolling {
  /** Shows the next step of each conversation. */
  step(): void;
  /** Whether something of the conversation was received and not shown yet. */
  hasWaiting(key: string): boolean;
  /** Whether there will be a next step. */
  isBusy(): boolean;
  /** Shows at once what waits. */
  showAll(key: string): void;
  forget(key?: string): void;
}

export function growingReply(
  { messagesOf, updateMessages }: PresentationHost,
  onWritten: (key: string) => void,
): GrowingReply {
  const find = (key: string) => messagesOf(key).find(isPlaceholder);
  const write: GrowingReply['write'] = (key, change) => {
    if (!find(key)) return;
    updateMessages(key, (messages) =>
      messages.map((message) => (isPlaceholder(message) ? change(message) : message)),
    );
    onWritten(key);
  };
  return {
    find,
    write,
    items: (key) => traceItemsOf(find(key)?.events),
    writeItem: (key, at, item) =>
      write(key, (message) => ({
        ...message,
        events: appendMessageEvent(message.events ?? [], {
          type: 'model-trace',
          at,
          items: [item],
        }),
      })),
  };
}
