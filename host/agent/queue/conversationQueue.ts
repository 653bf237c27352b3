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
  nextMessage,
  pauseEveryConversation,
  queueOf,
  restoreQueueState,
  settleMessage,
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
  /** For each run at work, a promise that its end has been recorded. */
  private readonly runs = new Map<string, Promise<void>>();
  private readonly cancelled = new Set<string>();

  constructor(private readonly storage: QueueStorage) {}

  private async load(): Promise<ConversationQueueState> {
    if (this.state) return this.state;
    const restored = restoreQueueState(await this.storage.read());
    await this.storage.write(restored);
    this.state = restored;
    return restored;
  }

  look<Answer>(at: (state: ConversationQueueState) => Answer): Promise<Answer> {
    return inTurn(this, async () => at(await this.load()));
  }

  /**
   * One change at a time, to a copy. What could not be stored does not count, unless it has happened already: a
   * run that is over or stopped is so also on a full disk, and an author who has left is gone. The next
   * change stores that as well.
   */
  private change<Answer>(
    work: (state: ConversationQueueState) => Answer,
    { hasHappened = false } = {},
  ): Promise<Answer> {
    return inTurn(this, async () => {
      const next = structuredClone(await this.load());
      const answer = work(next);
      await this.storage.write(next).catch((error) => {
        if (!hasHappened) throw error;
      });
      this.state = next;
      this.storage.changed();
      return answer;
    });
  }

  command(
    owner: string,
    command: ConversationQueueCommand,
    projectPaths?: readonly string[],
  ): Promise<ConversationQueueSnapshot> {
    if (command.type === 'list') return this.look((state) => queueOf(state, owner));
    return this.change((state) => {
      applyQueueCommand(state, owner, command, projectPaths);
      return queueOf(state, owner);
    });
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
    const message = await this.change((state) => claimMessage(state, owner, id));
    const { input, createdAt } = message;
    const runId = runIdOf(message);
    const key = conversationKey(input.projectId, input.conversationId);

    let complete = () => {};
    this.runs.set(runId, new Promise((resolve) => (complete = resolve)));
    const settle = (isDone: boolean) =>
      this.change((state) => settleMessage(state, owner, id, isDone), { hasHappened: true });
    const isAwaited = async () => {
      const next = this.state && nextMessage(queueOf(this.state, owner), key);
      return next !== undefined && !(await this.storage.isRewritten(next));
    };
    try {
      const result = await execute(input, createdAt, isAwaited).catch(async (error) => {
        await settle(false);
        throw error;
      });
      await settle(!result.failure && !this.cancelled.has(runId));
      return result;
    } finally {
      this.runs.delete(runId);
      this.cancelled.delete(runId);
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
      return await this.change((state) => cancelMessage(state, runId), { hasHappened: true });
    } finally {
      if (!this.runs.has(runId)) this.cancelled.delete(runId);
    }
  }

  async pauseAll(reason: string): Promise<void> {
    await this.change((state) => pauseEveryConversation(state, reason), { hasHappened: true });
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
    const gone = await this.change((state) => discardMessages(state, isDiscarded));
    const runIds = gone.map(runIdOf).filter((runId) => this.runs.has(runId));
    for (const runId of runIds) this.cancelled.add(runId);
    const ends = runIds.map((runId) => this.runs.get(runId));
    await Promise.all(runIds.map((runId) => cancel(runId)));
    await Promise.all(ends);
  }
}
