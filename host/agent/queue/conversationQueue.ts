import { conversationKey } from '../../../shared/conversationKey';
import { inTurn } from '../../../shared/inTurn';
import type {
  ConversationQueueCommand,
  ConversationQueueSnapshot,
  QueuedMessage,
} from '../../../shared/records/messageQueue';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import {
  applyQueueCommand,
  type ConversationQueueState,
  cancelMessage,
  claimMessage,
  discardMessages,
  findMessage,
  findRun,
  nextMessage,
  pauseEveryConversation,
  queueOf,
  restoreQueueState,
  settleMessage,
  unfinishedOfOthers,
} from './queueState';

interface QueueStorage {
  /** The parsed file, or null when there is none. */
  read(): Promise<unknown>;
  write(state: ConversationQueueState): Promise<void>;
  /** Says that something may be different now. */
  changed(): void;
  /** Whether the author is writing a message anew. Until that is done its page holds it back. */
  isRewritten(message: QueuedMessage): Promise<boolean>;
}

const runIdOf = ({ id, input }: QueuedMessage) => input.clientRunId ?? id;

/**
 * Lets the messages of one conversation run one after another. It grants or refuses a start, and
 * never starts a run by itself.
 */
export class ConversationQueue {
  private state?: ConversationQueueState;
  /** The conversations that this process is working on. */
  private readonly active = new Set<string>();
  private readonly cancelled = new Set<string>();
  /** For each run at work, a promise that its end has been recorded. */
  private readonly completions = new Map<string, Promise<void>>();

  constructor(private readonly storage: QueueStorage) {}

  /**
   * One change at a time. What could not be stored does not count, unless it has happened already: a
   * run that is over or stopped is so also on a full disk, and an author who has left is gone. The next
   * change stores that as well.
   */
  private transaction(
    work: (state: ConversationQueueState) => ConversationQueueState,
    { notify = true, hasHappened = false } = {},
  ): Promise<ConversationQueueState> {
    return inTurn(this, async () => {
      const next = work(this.state ?? (await this.load()));
      if (notify) {
        await this.storage.write(next).catch((error) => {
          if (!hasHappened) throw error;
        });
      }
      this.state = next;
      if (notify) this.storage.changed();
      return next;
    });
  }

  private async load(): Promise<ConversationQueueState> {
    const restored = restoreQueueState(await this.storage.read());
    await this.storage.write(restored);
    this.state = restored;
    return restored;
  }

  async command(
    owner: string,
    command: ConversationQueueCommand,
    projectPaths?: readonly string[],
  ): Promise<ConversationQueueSnapshot> {
    const state = await this.transaction(
      (current) => applyQueueCommand(current, owner, command, projectPaths),
      { notify: command.type !== 'list' },
    );
    return queueOf(state, owner);
  }

  /**
   * Claims a message and runs it. How that ended is recorded before the caller learns of it. A run that goes
   * on and on can ask whether the next message waits for it.
   */
  async run<Result extends Pick<RunArtifact, 'failure'>>(
    owner: string,
    id: string,
    execute: (
      input: AgentRunInput,
      sentAt: string,
      isAwaited: () => Promise<boolean>,
    ) => Promise<Result>,
  ): Promise<Result> {
    const claimed = await this.transaction((state) =>
      claimMessage(state, owner, id, (key) => this.active.has(key)),
    );
    const message = findMessage(queueOf(claimed, owner).messages, id);
    if (!message) throw new Error('待发消息已不存在');
    const { input } = message;
    const runId = runIdOf(message);
    const key = conversationKey(input.projectId, input.conversationId);

    let complete = () => {};
    this.completions.set(runId, new Promise((resolve) => (complete = resolve)));
    this.active.add(key);
    const settle = (isDone: boolean) =>
      this.transaction((state) => settleMessage(state, owner, id, isDone), { hasHappened: true });
    try {
      const isAwaited = async () => {
        const next = nextMessage(this.state ?? claimed, owner, key);
        return next !== undefined && !(await this.storage.isRewritten(next));
      };
      const result = await execute(input, message.createdAt, isAwaited).catch(async (error) => {
        await settle(false);
        throw error;
      });
      await settle(!result.failure && !this.cancelled.has(runId));
      return result;
    } finally {
      this.active.delete(key);
      this.cancelled.delete(runId);
      this.completions.delete(runId);
      complete();
    }
  }

  isCancelled(runId: string): boolean {
    return this.cancelled.has(runId);
  }

  /** Answers whether the run is that of a message in the queue. */
  async cancelRun(runId: string): Promise<boolean> {
    // A run at work looks here between its steps, and must not have to wait for the file.
    this.cancelled.add(runId);
    try {
      const state = await this.transaction((current) => cancelMessage(current, runId), {
        hasHappened: true,
      });
      return findRun(state, runId) !== undefined;
    } finally {
      if (!this.completions.has(runId)) this.cancelled.delete(runId);
    }
  }

  async unfinishedOfOthers(owner: string, input: AgentRunInput) {
    const state = await this.transaction((current) => current, { notify: false });
    return unfinishedOfOthers(state, owner, input);
  }

  async pauseAll(reason: string): Promise<void> {
    await this.transaction((state) => pauseEveryConversation(state, reason), { hasHappened: true });
  }

  /** Forgets the messages of a project or of one conversation, and ends when their runs have ended. */
  async discard(
    projectId: string,
    conversationId: string | undefined,
    cancel: (runId: string) => Promise<unknown>,
  ): Promise<void> {
    const isDiscarded = ({ input }: QueuedMessage) =>
      input.projectId === projectId &&
      (conversationId === undefined || input.conversationId === conversationId);
    let runIds: string[] = [];
    await this.transaction((state) => {
      runIds = Object.values(state.owners)
        .flatMap(({ messages }) => messages.filter(isDiscarded))
        .map(runIdOf)
        .filter((runId) => this.completions.has(runId));
      return discardMessages(state, isDiscarded);
    });
    for (const runId of runIds) this.cancelled.add(runId);
    const completions = runIds.map((runId) => this.completions.get(runId));
    await Promise.all(runIds.map((runId) => cancel(runId)));
    await Promise.all(completions);
  }
}
