import { Lightbulb, MessageCircleQuestionMark, MessageSquare, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import type { RunEvent } from '../../../shared/records/runEvent';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { answerLabels, answersOf, askUserQuestionsOf } from '../cards/questions';
import { MessageContent } from '../message/MessageContent';
import { Expandable } from './Expandable';
import style from './process.module.css';
import { ToolActivityGroup } from './ToolActivityGroup';
import type { ProcessTimelineEntry } from './timeline';
import { useClock } from './useClock';

const QUIET_AFTER = 30_000;

type EntryOf<Kind extends ProcessTimelineEntry['kind']> = Extract<
  ProcessTimelineEntry,
  { readonly kind: Kind }
>;

/** A long thought shows its first lines, and the rest on request; while it grows all of it. */
function Reasoning({ text, isRunning }: { readonly text: string; readonly isRunning: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <button
      type="button"
      className={classes('clamp-3', style.thought, (isOpen || isRunning) && style.isWhole)}
      aria-expanded={isOpen || isRunning}
      onClick={() => setIsOpen(!isOpen)}
    >
      <MessageContent text={text} className={style.small} />
    </button>
  );
}

const askTitles = {
  pending: '等待你回答问题，收到答复后继续',
  answered: '已向用户提问',
  timeout: '提问已超时',
  cancelled: '提问已取消',
} as const;

function Questions({ entry: { event, status, outcome } }: { readonly entry: EntryOf<'ask'> }) {
  const answers = outcome?.type === 'ask-user-answer' ? answersOf(outcome) : [];
  return (
    <Expandable isOpenAtFirst={status === 'answered'} summary={askTitles[status]}>
      <dl className={style.questions}>
        {askUserQuestionsOf(event).map((question) => {
          const answer = answers.find(({ questionId }) => questionId === question.id)?.answer;
          return (
            <div key={question.id}>
              <dt>{question.question}</dt>
              <dd>{answerLabels(question, answer).join('、')}</dd>
            </div>
          );
        })}
      </dl>
    </Expandable>
  );
}

function Entry({
  entry,
  isRunning,
  isLast,
}: {
  readonly entry: ProcessTimelineEntry;
  readonly isRunning: boolean;
  /** Only the last text still grows. */
  readonly isLast: boolean;
}) {
  switch (entry.kind) {
    case 'reasoning':
      return (
        <li className="think">
          <Icon of={Lightbulb} />
          <Reasoning text={entry.text} isRunning={isRunning} />
        </li>
      );
    case 'message':
      return (
        <li className="say">
          <Icon of={MessageSquare} />
          <MessageContent text={entry.text} isStreaming={isRunning && isLast} />
        </li>
      );
    case 'activities':
      return <ToolActivityGroup activities={entry.activities} />;
    case 'ask':
      return (
        <li>
          {entry.status === 'pending' ? (
            <i className="knot" />
          ) : (
            <Icon of={MessageCircleQuestionMark} />
          )}
          <Questions entry={entry} />
        </li>
      );
    case 'notice':
      return (
        <li>
          <Icon of={TriangleAlert} />
          {entry.text}
        </li>
      );
  }
}

/** The line at the end of the thread of steps: what is going on just now. */
function LiveStatus({
  entries,
  events,
}: {
  readonly entries: readonly ProcessTimelineEntry[];
  readonly events: readonly RunEvent[];
}) {
  const now = useClock(true);
  const running = entries
    .flatMap((entry) => (entry.kind === 'activities' ? entry.activities : []))
    .filter(({ status }) => status === 'running').length;
  // Text that grows is news as well, though it brings no event of its own.
  const [news, setNews] = useState({ entries, at: Date.parse(events.at(-1)?.at ?? '') });
  if (news.entries !== entries) setNews({ entries, at: Date.now() });
  const isQuiet = now - news.at >= QUIET_AFTER;
  const text =
    running > 0
      ? `${running} 项操作执行中`
      : isQuiet
        ? '正在等待模型返回，暂无新进展'
        : '正在处理任务';
  return (
    <li role="status">
      <i className="knot" />
      {text}
    </li>
  );
}

/** What the agent says is known by its place: its text changes ids once it has come to its end. */
function keysOf(entries: readonly ProcessTimelineEntry[]): readonly string[] {
  let messages = 0;
  return entries.map(({ kind, id }) => (kind === 'message' ? `message-${messages++}` : id));
}

export function ProcessTimeline({
  entries,
  events,
  isRunning,
}: {
  readonly entries: readonly ProcessTimelineEntry[];
  readonly events: readonly RunEvent[];
  readonly isRunning: boolean;
}) {
  // A question that waits says for itself what is going on.
  const isAsking = entries.some((entry) => entry.kind === 'ask' && entry.status === 'pending');
  const keys = keysOf(entries);
  return (
    <ol className="timeline">
      {entries.map((entry, index) => (
        <Entry
          key={keys[index]}
          entry={entry}
          isRunning={isRunning}
          isLast={index === entries.length - 1}
        />
      ))}
      {isRunning && !isAsking && <LiveStatus entries={entries} events={events} />}
    </ol>
  );
}
