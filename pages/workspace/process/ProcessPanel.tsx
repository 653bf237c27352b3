import { ChevronDown, ChevronRight } from 'lucide-react';
import { memo, Suspense, useMemo, useState } from 'react';
import type { RunEvent } from '../../../shared/records/runEvent';
import { Icon } from '../../kit/Icon';
import { laterPart } from '../../kit/laterPart';
import { MessageContent } from '../message/MessageContent';
import { buildProcessTimeline, summarizeRunActivity } from './timeline';
import { useClock } from './useClock';

// A reply that stands keeps its steps folded.
export const ProcessTimeline = laterPart(
  async () => (await import('./ProcessTimeline')).ProcessTimeline,
);

export interface ProcessPanelProps {
  readonly events: readonly RunEvent[];
  readonly answer: string;
  /** The agent is at work; afterwards the answer is typed out, or stands. */
  readonly isRunning: boolean;
  readonly isTyping?: boolean;
  /** When the author sent the message. */
  readonly startedAt?: string;
  /** When the reply was stored. A run that failed may have had its last event long before. */
  readonly repliedAt?: string;
  readonly isOpenAtFirst?: boolean;
}

function Elapsed({ events, isRunning, startedAt, repliedAt }: Omit<ProcessPanelProps, 'answer'>) {
  const now = useClock(isRunning);
  const start = Date.parse(startedAt ?? events[0]?.at ?? '');
  const latest = Math.max(
    ...events.map(({ at }) => Date.parse(at)),
    ...(repliedAt ? [Date.parse(repliedAt)] : []),
  );
  const seconds = Math.max(0, Math.floor(((isRunning ? now : latest) - start) / 1000));
  if (!Number.isFinite(seconds)) return null;
  return `用时 ${Math.floor(seconds / 60)}分钟 ${seconds % 60}秒`;
}

/** What the agent did on the way to its answer, and below it the answer. */
export const ProcessPanel = memo(function ProcessPanel({
  events,
  answer,
  isRunning,
  isTyping = false,
  startedAt,
  repliedAt,
  isOpenAtFirst = false,
}: ProcessPanelProps) {
  const timeline = useMemo(
    () => buildProcessTimeline(events, isRunning, answer),
    [events, isRunning, answer],
  );
  const summary = useMemo(() => summarizeRunActivity(events).join('，'), [events]);
  // The author's choice holds until the run begins or ends.
  const [choice, setChoice] = useState({ isRunning, isOpen: isRunning || isOpenAtFirst });
  if (choice.isRunning !== isRunning) setChoice({ isRunning, isOpen: isRunning || isOpenAtFirst });
  const { isOpen } = choice;
  const hasAnswer = !isRunning && answer.trim() !== '';
  const hasSteps = isRunning || timeline.length > 0;
  if (events.length === 0 && !isRunning && !hasAnswer) return null;
  return (
    <>
      <section className="process" aria-label="AI 过程">
        <button
          type="button"
          className="process-toggle"
          aria-expanded={hasSteps ? isOpen : undefined}
          disabled={!hasSteps}
          onClick={() => setChoice({ isRunning, isOpen: !isOpen })}
        >
          {hasSteps && <Icon of={isOpen ? ChevronDown : ChevronRight} size={12} />}
          <span className="num">
            {summary && `${summary} · `}
            <Elapsed
              events={events}
              isRunning={isRunning}
              startedAt={startedAt}
              repliedAt={repliedAt}
            />
          </span>
        </button>
        {isOpen && hasSteps && (
          <Suspense>
            <ProcessTimeline entries={timeline} events={events} isRunning={isRunning} />
          </Suspense>
        )}
      </section>
      {hasAnswer && <MessageContent text={answer} isStreaming={isTyping} />}
    </>
  );
});
