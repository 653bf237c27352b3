import { Suspense } from 'react';
import { wasStoppedByAuthor } from '../../../shared/runFailure';
import { laterPart } from '../../kit/laterPart';
import { useConversationStore } from '../../stores/conversationStore';
import { isPlaceholder, type ThreadMessage } from '../../stores/messages/threadMessage';
import { openProjectFile } from '../../stores/openProjectFile';
import { AnswerActions } from '../cards/AnswerActions';
import { FilesTouchedCard } from '../cards/FilesTouchedCard';
import { FollowUpSuggestions } from '../cards/FollowUpSuggestions';
import { RunFailureActions } from '../cards/RunFailureActions';
import { GeneratedImagesStrip } from '../message/GeneratedImagesStrip';

// Few conversations ever write a skill.
const SkillCreationResultCard = laterPart(
  async () => (await import('../cards/SkillCreationResultCard')).SkillCreationResultCard,
);

const noEvents = [] as const;

export interface ReplyFootProps {
  readonly message: ThreadMessage;
  /** The answer, once it stands. */
  readonly text: string;
  /** What the author had asked. */
  readonly question?: ThreadMessage;
  readonly isLast: boolean;
  readonly chargedPoints?: number;
}

/** What a reply has left in the work, and what can be done with it. */
export function ReplyFoot({ message, text, question, isLast, chargedPoints }: ReplyFootProps) {
  const projectId = useConversationStore(({ selectedProject }) => selectedProject?.id ?? '');
  const { events = noEvents, skillCreation, runId, failure } = message;
  const isRunning = isPlaceholder(message);
  const hasFailed = failure || message.presentationPhase === 'failed';
  const isFinished = !isRunning && text.trim() !== '' && !hasFailed && !wasStoppedByAuthor(events);
  return (
    <>
      {skillCreation && (
        <Suspense>
          <SkillCreationResultCard result={skillCreation} />
        </Suspense>
      )}
      {!isRunning && (
        <GeneratedImagesStrip
          text={text}
          events={events}
          projectId={projectId}
          onOpenFile={openProjectFile}
        />
      )}
      <FilesTouchedCard events={events} />
      <RunFailureActions message={message} />
      {!isRunning && <AnswerActions message={message} chargedPoints={chargedPoints} />}
      {isLast && isFinished && runId && (
        <FollowUpSuggestions
          runId={runId}
          prompt={question?.content ?? ''}
          answer={message.content}
        />
      )}
    </>
  );
}
