import { lazy, memo, Suspense } from 'react';
import { BrandAvatar } from '../../kit/BrandMark';
import { classes } from '../../kit/classes';
import { Spinner } from '../../kit/Icon';
import { laterPart } from '../../kit/laterPart';
import { Net } from '../../kit/Net';
import { useAuthStore } from '../../stores/authStore';
import { useConversationStore } from '../../stores/conversationStore';
import {
  isMessageSettled,
  isPlaceholder,
  messagePhase,
  PLACEHOLDER_TEXT,
  type ThreadMessage,
} from '../../stores/messages/threadMessage';
import { openProjectFile } from '../../stores/openProjectFile';
import { AnswerActions } from '../cards/AnswerActions';
import { FollowUpSuggestions } from '../cards/FollowUpSuggestions';
import { RunFailureActions } from '../cards/RunFailureActions';
import { AuthorText, copyWithTokens } from '../message/AuthorText';
import { MessageContent } from '../message/MessageContent';
import { ProcessPanel } from '../process/ProcessPanel';
import { AttachmentChips } from './AttachmentChips';

// Few conversations ever write a skill.
const SkillCreationResultCard = lazy(async () => ({
  default: (await import('../cards/SkillCreationResultCard')).SkillCreationResultCard,
}));

// What a reply has left is compared and read after its text, which waits for its parser as well.
export const FilesTouchedCard = laterPart(
  async () => (await import('../cards/FilesTouchedCard')).FilesTouchedCard,
);
export const GeneratedImagesStrip = laterPart(
  async () => (await import('../message/GeneratedImagesStrip')).GeneratedImagesStrip,
);

const noEvents = [] as const;

function useAuthorName(): string {
  const state = useAuthStore((auth) => auth.state);
  return (state.status === 'signed-in' && state.user.nickname?.trim()) || '你';
}

function AuthorMessage({ message }: { readonly message: ThreadMessage }) {
  return (
    <div className="msg-user">
      <div className="msg-name">{useAuthorName()}</div>
      <div className="bubble msg-text" onCopy={copyWithTokens}>
        <AuthorText text={message.content} />
      </div>
      <AttachmentChips references={message.attachments} />
    </div>
  );
}

interface ReplyProps {
  readonly message: ThreadMessage;
  /** What the author had asked. */
  readonly question?: ThreadMessage;
  readonly isLast?: boolean;
  readonly chargedPoints?: number;
}

function Reply({ message, question, isLast = false, chargedPoints }: ReplyProps) {
  const projectId = useConversationStore(({ selectedProject }) => selectedProject?.id ?? '');
  const events = message.events ?? noEvents;
  const phase = messagePhase(message);
  const isRunning = isPlaceholder(message);
  const isTyping = phase === 'responding';
  const isSettled = isMessageSettled(message);
  const text = isSettled && message.content !== PLACEHOLDER_TEXT ? message.content : '';
  const hasProcess = events.length > 0 || isRunning;
  const isFinished = !isRunning && text.trim() !== '' && !message.failure;
  return (
    <div className={classes('msg-ai', message.failure && 'is-failed')}>
      <BrandAvatar />
      <div>
        <div className="msg-name">
          {message.expertName || 'Inkloom'}
          {isRunning && <Spinner size={12} />}
        </div>
        {hasProcess ? (
          <ProcessPanel
            events={events}
            answer={isSettled ? text : (message.pendingAnswerText ?? '')}
            isRunning={phase === 'processing'}
            isTyping={isTyping}
            startedAt={question?.createdAt}
            repliedAt={message.createdAt}
            isOpenAtFirst={message.failure !== undefined}
          />
        ) : (
          text && <MessageContent text={text} isStreaming={isTyping} />
        )}
        {message.skillCreation && (
          <Suspense>
            <SkillCreationResultCard result={message.skillCreation} />
          </Suspense>
        )}
        <Suspense>
          {!isRunning && (
            <GeneratedImagesStrip
              text={text}
              events={events}
              projectId={projectId}
              onOpenFile={openProjectFile}
            />
          )}
          <FilesTouchedCard events={events} />
        </Suspense>
        <RunFailureActions message={message} />
        {!isRunning && <AnswerActions message={message} chargedPoints={chargedPoints} />}
        {isLast && isFinished && message.runId && (
          <FollowUpSuggestions
            runId={message.runId}
            prompt={question?.content ?? ''}
            answer={message.content}
          />
        )}
      </div>
    </div>
  );
}

/** One message with its cards. */
export const ThreadMessageRow = memo(function ThreadMessageRow(props: ReplyProps) {
  const { message } = props;
  return (
    <Net subject={message}>
      {message.role === 'user' ? <AuthorMessage message={message} /> : <Reply {...props} />}
    </Net>
  );
});
