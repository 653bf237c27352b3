import { Check, MessageSquareWarning } from 'lucide-react';
import { Button } from '../../kit/Button';
import { useConversationStore } from '../../stores/conversationStore';
import type { ThreadMessage } from '../../stores/messages/threadMessage';

const LABELS = { available: '反馈问题', uploading: '正在上传…', submitted: '已反馈' } as const;

/** Lets the author tell the maker of a run that went wrong. */
export function RunFailureActions({ message }: { readonly message: ThreadMessage }) {
  const reportRunFailure = useConversationStore((store) => store.reportRunFailure);
  const status = message.failure?.feedbackStatus;
  if (!status) return null;
  return (
    <p>
      <Button
        isSmall
        icon={status === 'submitted' ? Check : MessageSquareWarning}
        isBusy={status === 'uploading'}
        disabled={status !== 'available'}
        onClick={() => void reportRunFailure(message)}
      >
        {LABELS[status]}
      </Button>
    </p>
  );
}
