import { memo, useCallback, useLayoutEffect, useMemo, useRef } from 'react';
import { createPortal } from 'react-dom';
import { buildProjectFileAliases } from '../../reading/fileLinks';
import { type FileLinks, FileLinksContext } from '../../reading/fileLinksContext';
import { useConversationStore } from '../../stores/conversationStore';
import type { ThreadMessage } from '../../stores/messages/threadMessage';
import { glideToTurn } from '../../stores/messages/turnElements';
import { openLinkedFile } from '../../stores/openProjectFile';
import { ThreadMessageRow } from './ThreadMessageRow';
import { TurnNavigator } from './TurnNavigator';
import { dayLabel } from './times';
import { type ConversationTurn, groupTurns } from './turns';
import { useActiveTurn } from './useActiveTurn';
import { useDrawnMark } from './useDrawnMark';
import { useRunUsage } from './useRunUsage';
import { useTurnWindow } from './useTurnWindow';

/** Fewer turns are seen at a glance. */
const NAVIGATED_TURNS = 3;

function useFileLinks(): FileLinks {
  const files = useConversationStore(({ referenceFiles }) => referenceFiles);
  const projectId = useConversationStore(({ selectedProject }) => selectedProject?.id ?? '');
  const folder = useConversationStore(({ selectedProject }) => selectedProject?.folderPath ?? '');
  // Every run reads the files again; as long as none came or went, the thread need not change.
  const paths = useMemo(() => files.map(({ path }) => path).join('\n'), [files]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the paths stand for the files.
  return useMemo(
    () => ({
      projectId,
      aliases: buildProjectFileAliases(files, folder),
      openFile: openLinkedFile,
    }),
    [paths, projectId, folder],
  );
}

/** Only the turn in which something happens changes; all others are drawn once. */
function useTurns(messages: readonly ThreadMessage[]): readonly ConversationTurn[] {
  const turns = useRef<readonly ConversationTurn[]>([]);
  return useMemo(() => {
    turns.current = groupTurns(messages, turns.current);
    return turns.current;
  }, [messages]);
}

const ThreadTurn = memo(function ThreadTurn({
  turn,
  usage,
  isLast,
}: {
  readonly turn: ConversationTurn;
  readonly usage: Readonly<Record<string, number>>;
  readonly isLast: boolean;
}) {
  const [question] = turn.messages;
  /** A goal's run has many replies. The last one ends it, and tells what all of them have cost. */
  const isLastOfRun = ({ runId }: ThreadMessage, index: number) =>
    runId !== undefined &&
    !turn.messages.some(({ message }, at) => at > index && message.runId === runId);
  return (
    <article className="turn" data-turn={turn.index} data-turn-id={turn.id}>
      {turn.messages.map(({ message }, index) => (
        <ThreadMessageRow
          // The finished reply takes the place of the one that was typed: it stays the same row.
          key={
            message.role === 'assistant' && isLastOfRun(message, index) ? message.runId : message.id
          }
          message={message}
          question={index > 0 ? question?.message : undefined}
          isLast={isLast && index === turn.messages.length - 1}
          chargedPoints={isLastOfRun(message, index) ? usage[message.runId ?? ''] : undefined}
        />
      ))}
    </article>
  );
});

/** Everything that was said in one conversation. */
export function ConversationThread({
  threadKey,
  progressRoot,
}: {
  readonly threadKey: string;
  readonly progressRoot: HTMLElement | null;
}) {
  const messages = useConversationStore(({ renderedMessages }) => renderedMessages);
  const isRestoring = useConversationStore((store) => store.pendingScrollRestoreKey === threadKey);
  const isRead = useConversationStore((store) => threadKey in store.conversationMessagesByKey);
  const {
    setThreadScrollElement,
    handleThreadScroll,
    syncAfterRender,
    keepThreadEndInView,
    savedPlaceOf,
  } = useConversationStore.getState();
  const links = useFileLinks();
  const runUsage = useRunUsage(messages);
  const turns = useTurns(messages);
  const element = useRef<HTMLElement | null>(null);
  const { from, to, reveal, fill } = useTurnWindow(turns.length, savedPlaceOf(threadKey), element);
  const { activeTurnId, measure } = useActiveTurn(element, turns.length >= NAVIGATED_TURNS);

  const bind = useCallback(
    (next: HTMLElement | null) => {
      element.current = next;
      setThreadScrollElement(next);
    },
    [setThreadScrollElement],
  );
  const ids = messages.map(({ id }) => id).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the thread finds its place again when what stands in it changes.
  useLayoutEffect(() => {
    syncAfterRender();
    measure();
  }, [ids, isRestoring, isRead]);

  // With the turns above it the end moves, though nobody has scrolled.
  // biome-ignore lint/correctness/useExhaustiveDependencies: every other beginning moves it.
  useLayoutEffect(keepThreadEndInView, [from]);

  useDrawnMark(threadKey, isRead && !isRestoring);

  const selectTurn = useCallback(
    (index: number) => {
      reveal(index);
      requestAnimationFrame(() => element.current && glideToTurn(element.current, index));
    },
    [reveal],
  );
  const day = dayLabel(messages[0]?.createdAt ?? '');

  return (
    <FileLinksContext value={links}>
      {progressRoot &&
        turns.length >= NAVIGATED_TURNS &&
        createPortal(
          <TurnNavigator turns={turns} activeTurnId={activeTurnId} onSelect={selectTurn} />,
          progressRoot,
        )}
      <section
        className="thread"
        aria-label="任务线程"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the thread is scrolled by keys.
        tabIndex={0}
        ref={bind}
        onScroll={() => {
          handleThreadScroll();
          measure();
          fill();
        }}
        aria-busy={isRestoring}
        style={{ visibility: isRestoring ? 'hidden' : undefined }}
      >
        {day && from === 0 && <p className="thread-day">{day}</p>}
        {turns.length === 0 &&
          messages.map((message) => <ThreadMessageRow key={message.id} message={message} />)}
        {turns.slice(from, to).map((turn, index, shown) => (
          <ThreadTurn
            key={turn.id}
            turn={turn}
            usage={runUsage}
            isLast={index === shown.length - 1 && turn.index === turns.length - 1}
          />
        ))}
      </section>
    </FileLinksContext>
  );
}
