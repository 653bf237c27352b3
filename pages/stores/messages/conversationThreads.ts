import { sortConversations } from '../../../shared/conversationOrder';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { RunFailureRecord } from '../../../shared/records/run';
import { withMember } from '../../../shared/withMember';
import type { ConversationStoreAccess } from '../conversationState';
import { recallAnswering, takeAnswering } from '../questionAnswers';
import { useWorkspaceStore } from '../workspaceStore';
import type { ThreadMessage } from './threadMessage';

type Messages = readonly ThreadMessage[];

/** Runs that have ended are remembered this long, for steps that arrive late. */
const REMEMBERED_RUNS = 32;

/** So many threads that were read stay in memory; the others are read again. */
const KEPT_THREADS = 20;

const without = <V>(
  record: Readonly<Record<string, V>>,
  key: string,
): Readonly<Record<string, V>> => {
  const { [key]: _, ...rest } = record;
  return rest;
};

/** What the run flow writes into the store: the threads, and where each conversation stands. */
export function conversationThreads({ get, writeState }: ConversationStoreAccess) {
  const keysByRunId = new Map<string, string>();
  /** Threads in the order in which they were last shown. */
  const shown = new Set<string>();

  const setMessages = (key: string, messages: Messages) =>
    writeState({
      conversationMessagesByKey: { ...get().conversationMessagesByKey, [key]: messages },
    });
  const messagesOf = (key: string): Messages | undefined => get().conversationMessagesByKey[key];

  const isSelected = (projectId: string, conversationId?: string | null) => {
    const { selectedProjectId, selectedConversationId } = useWorkspaceStore.getState();
    return (
      selectedProjectId === projectId &&
      (conversationId === undefined || selectedConversationId === conversationId)
    );
  };

  /** Changes the list of a project's conversations, and answers it in its order. */
  const changeConversations = (
    projectId: string,
    change: (list: readonly ConversationRecord[]) => readonly ConversationRecord[],
  ) => {
    const { projectConversations } = get();
    const list = sortConversations(change(projectConversations[projectId] ?? []));
    writeState({
      projectConversations: { ...projectConversations, [projectId]: list },
      ...(isSelected(projectId) && { conversations: list }),
    });
    return list;
  };

  const forgetRuns = (key: string) => {
    for (const [id, known] of keysByRunId) if (known === key) keysByRunId.delete(id);
  };

  const mark = (
    field: 'unreadCompletedRunKeys' | 'askUserPendingRunKeys',
    key: string,
    isIn: boolean,
  ) => {
    const keys = withMember(get()[field], key, isIn);
    if (keys !== get()[field]) writeState({ [field]: keys });
  };

  return {
    isSelected,
    changeConversations,
    messagesOf,
    setMessages,
    /** A thread is shown: of those that rest, the ones that nobody has looked at for long are let go. */
    noteShown(key: string) {
      shown.delete(key);
      shown.add(key);
      const { conversationMessagesByKey, runningRunTokens } = get();
      const kept = new Set([...shown].slice(-KEPT_THREADS));
      const entries = Object.entries(conversationMessagesByKey);
      const isNeeded = (other: string) =>
        kept.has(other) || !shown.has(other) || other in runningRunTokens;
      const needed = entries.filter(([other]) => isNeeded(other));
      if (needed.length < entries.length) {
        writeState({ conversationMessagesByKey: Object.fromEntries(needed) });
      }
    },
    /** Takes over what the log holds; what this page has begun meanwhile goes on below it. */
    setStoredMessages(key: string, stored: Messages) {
      const runId = get().runningRunTokens[key];
      const isBegun = (message: ThreadMessage) => runId !== undefined && message.runId === runId;
      const begun = (messagesOf(key) ?? []).filter(isBegun);
      setMessages(key, [...stored.filter((message) => !isBegun(message)), ...begun]);
    },
    updateMessages: (key: string, change: (messages: Messages) => Messages) =>
      setMessages(key, change(messagesOf(key) ?? [])),

    runTokenOf: (key: string): string | undefined => get().runningRunTokens[key],
    /** The run in progress; without one the conversation waits for nothing any more. */
    setRunToken(key: string, runId?: string) {
      const { runningRunTokens, askUserPendingRunKeys } = get();
      writeState(
        runId === undefined
          ? {
              runningRunTokens: without(runningRunTokens, key),
              askUserPendingRunKeys: withMember(askUserPendingRunKeys, key, false),
            }
          : { runningRunTokens: { ...runningRunTokens, [key]: runId } },
      );
      if (runId === undefined) recallAnswering(key);
    },

    /** Remembers where the steps of a run belong; a new run takes the place of the old ones. */
    rememberRun(runId: string, key: string, { isNew = false } = {}) {
      if (isNew) forgetRuns(key);
      keysByRunId.set(runId, key);
      for (const id of keysByRunId.keys()) {
        if (keysByRunId.size <= REMEMBERED_RUNS) break;
        keysByRunId.delete(id);
      }
    },
    forgetRuns,
    keyOfRun: (runId: string) => keysByRunId.get(runId),

    setStatus(projectId: string, conversationId: string, status: ConversationRecord['status']) {
      // A list that is still being read will tell; an empty one in its place would hide the others.
      if (!get().projectConversations[projectId]) return;
      const updatedAt = new Date().toISOString();
      changeConversations(projectId, (list) =>
        list.map((conversation) =>
          conversation.id === conversationId
            ? { ...conversation, status, updatedAt }
            : conversation,
        ),
      );
    },

    markUnread(key: string, currentKey: string | null) {
      if (key !== currentKey) mark('unreadCompletedRunKeys', key, true);
    },
    markRead: (key: string) => mark('unreadCompletedRunKeys', key, false),
    setAskUserPending(key: string, isPending: boolean) {
      mark('askUserPendingRunKeys', key, isPending);
      if (!isPending) recallAnswering(key);
    },

    /** The same failure may stand in several threads. */
    setFeedbackStatus(
      runId: string,
      feedbackStatus: RunFailureRecord['feedbackStatus'],
      feedbackId?: string,
    ) {
      const change = (message: ThreadMessage): ThreadMessage =>
        message.failure?.runId === runId
          ? {
              ...message,
              failure: { ...message.failure, feedbackStatus, ...(feedbackId && { feedbackId }) },
            }
          : message;
      writeState({
        conversationMessagesByKey: Object.fromEntries(
          Object.entries(get().conversationMessagesByKey).map(([key, messages]) => [
            key,
            messages.map(change),
          ]),
        ),
      });
    },

    forget(key: string) {
      forgetRuns(key);
      shown.delete(key);
      takeAnswering(key);
      const state = get();
      writeState({
        conversationMessagesByKey: without(state.conversationMessagesByKey, key),
        runningRunTokens: without(state.runningRunTokens, key),
        petRunContextsByKey: without(state.petRunContextsByKey, key),
        unreadCompletedRunKeys: withMember(state.unreadCompletedRunKeys, key, false),
        askUserPendingRunKeys: withMember(state.askUserPendingRunKeys, key, false),
      });
    },
  };
}

export type ConversationThreads = ReturnType<typeof conversationThreads>;
