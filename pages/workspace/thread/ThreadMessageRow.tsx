import { memo, Suspense } from 'react';
import { STOPPED_BY_AUTHOR } from '../../../shared/runFailure';
import { BrandAvatar } from '../../kit/BrandMark';
import { classes } from '../../kit/classes';
import { Spinner } from '../../kit/Icon';
import { laterPart } from '../../kit/laterPart';
import { Net } from '../../kit/Net';
import { rowClass } from '../../reading/rowClass';
import { useAuthStore } from '../../stores/authStore';
import {
  isMessageSettled,
  isPlaceholder,
  messagePhase,
  PLACEHOLDER_TEXT,
  type ThreadMessage,
} from '../../stores/messages/threadMessage';
import { AuthorText, copyWithTokens } from '../message/AuthorText';
import { MessageContent } from '../message/MessageContent';
import { ProcessPanel } from '../process/ProcessPanel';
import { AttachmentChips } from './AttachmentChips';

// The window opens without it, and has it by the time that the messages are read.
const ReplyFoot = laterPart(async () => (await import('./ReplyFoot')).ReplyFoot);
ReplyFoot.load().catch(() => {});

const noEvents = [] as const;

function useAuthorName(): string {
  const state = useAuthStore((auth) => auth.state);
  return (state.status === 'signed-in' && state.user.nickname?.trim()) || '你';
}

function AuthorMessage({ message }: { readonly message: ThreadMessage }) {
  return (
    <div className="msg-user">
      <div className="msg-name">{useAuthorName()}</div>
      <div
        className={classes('bubble msg-text', rowClass(message.content))}
        onCopy={copyWithTokens}
      >
        <AuthorText text={message.content} references={message.attachments} />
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
  const events = message.events ?? noEvents;
  const phase = messagePhase(message);
  const isRunning = isPlaceholder(message);
  const isTyping = phase === 'responding';
  const isSettled = isMessageSettled(message);
  const text = isSettled && message.content !== PLACEHOLDER_TEXT ? message.content : '';
  const hasFailed = message.failure && message.failure.errorCode !== STOPPED_BY_AUTHOR;
  const hasProcess = events.length > 0 || isRunning;
  return (
    <div className={classes('msg-ai', hasFailed && 'is-failed')}>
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
        <Net subject={message}>
          <Suspense>
            <ReplyFoot
              message={message}
              text={text}
              question={question}
              isLast={isLast}
              chargedPoints={chargedPoints}
            />
          </Suspense>
        </Net>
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
