import { ArrowUp, Ellipsis, ListEnd, X } from 'lucide-react';
import { useState } from 'react';
import { withoutLibraryNotes } from '../../../shared/libraryMentions';
import { editKey } from '../../../shared/messageQueue';
import type { ConversationQueueCommand, QueuedMessage } from '../../../shared/records/messageQueue';
import { Button, IconButton } from '../../kit/Button';
import { caretAtEnd } from '../../kit/caretAtEnd';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { Menu, MenuItem } from '../../kit/Menu';
import { rowClass } from '../../reading/rowClass';
import { useConversationStore } from '../../stores/conversationStore';
import { expandLibraryMentions } from '../../stores/libraryBooks';
import { messageKey, waitingQueueMessages } from '../../stores/messages/messageQueue';
import { useQueuedEdits } from '../../stores/queuedEdits';
import { AuthorText } from '../message/AuthorText';

/** Far more than a row has room for, of a whole chapter that somebody sends. */
const MOST_SHOWN = 1000;

interface QueueControls {
  readonly isBusy: boolean;
  /** Why the conversation starts no message by itself, if it does not. */
  readonly pauseReason: string | undefined;
  /** Sends the message, and those behind it after it. */
  readonly send: (message: QueuedMessage) => Promise<void>;
  readonly update: (command: ConversationQueueCommand) => Promise<boolean>;
}

function SendButton({
  message,
  controls,
}: {
  readonly message: QueuedMessage;
  readonly controls: QueueControls;
}) {
  const isInterrupted = message.status === 'interrupted';
  return (
    <IconButton
      isSmall
      icon={ArrowUp}
      title={isInterrupted ? '检查上次结果后重新发送，并依次处理后续消息' : '发送此条及后续消息'}
      aria-label={isInterrupted ? '重新发送待发消息' : '发送待发消息'}
      disabled={controls.isBusy}
      onClick={() => void controls.send(message)}
    />
  );
}

/** What is typed here outlives a look at another conversation, and holds the message back until then. */
function QueueEditor({
  message,
  text,
  controls,
}: {
  readonly message: QueuedMessage;
  readonly text: string;
  readonly controls: QueueControls;
}) {
  const editQueuedMessage = useConversationStore((store) => store.editQueuedMessage);
  const close = () => editQueuedMessage(message);
  const save = async () => {
    const instruction = await expandLibraryMentions(text);
    if (await controls.update({ type: 'edit', id: message.id, instruction })) close();
  };
  return (
    <div className="queue-edit">
      <textarea
        className={classes('textarea', rowClass(text))}
        aria-label="编辑待发消息"
        value={text}
        ref={caretAtEnd}
        // biome-ignore lint/a11y/noAutofocus: the author has just asked to edit.
        autoFocus
        onChange={(event) => editQueuedMessage(message, event.target.value)}
      />
      <Button tone="quiet" isSmall onClick={close}>
        取消
      </Button>
      <Button isSmall disabled={controls.isBusy || !text.trim()} onClick={save}>
        保存
      </Button>
    </div>
  );
}

function QueueRow({
  message,
  isFirst,
  controls,
}: {
  readonly message: QueuedMessage;
  readonly isFirst: boolean;
  readonly controls: QueueControls;
}) {
  const { id, status, input } = message;
  const edited = useQueuedEdits((edits) => edits[editKey(message)]);
  const editQueuedMessage = useConversationStore((store) => store.editQueuedMessage);
  const isInterrupted = status === 'interrupted';
  const written = withoutLibraryNotes(input.instruction);
  return (
    <>
      <div className="queue-row">
        <Icon of={ListEnd} size={14} />
        <span className="cut grow" title={written}>
          <AuthorText text={input.instruction.slice(0, MOST_SHOWN)} references={input.references} />
        </span>
        {input.references.length > 0 && (
          <span className="faint num">引用 {input.references.length}</span>
        )}
        {isInterrupted && (
          <span className="tag tag-warning" title="上次执行未完成，请检查结果后重新发送或删除">
            未完成
          </span>
        )}
        {isFirst && controls.pauseReason && <SendButton message={message} controls={controls} />}
        <Menu
          align="end"
          trigger={
            <IconButton isSmall icon={Ellipsis} title="待发消息操作" disabled={controls.isBusy} />
          }
        >
          {isInterrupted ? (
            <MenuItem onSelect={() => void controls.send(message)}>已检查结果，重新发送</MenuItem>
          ) : (
            <MenuItem onSelect={() => editQueuedMessage(message, written)}>编辑消息</MenuItem>
          )}
        </Menu>
        <IconButton
          isSmall
          icon={X}
          title="删除待发消息"
          aria-label={`删除待发消息：${written}`}
          disabled={controls.isBusy}
          onClick={() => void controls.update({ type: 'remove', id })}
        />
      </div>
      {edited !== undefined && status === 'queued' && (
        <QueueEditor message={message} text={edited} controls={controls} />
      )}
    </>
  );
}

/** The messages that wait for their turn, tucked behind the composer. */
export function MessageQueuePanel({
  projectId,
  conversationId,
}: {
  readonly projectId: string;
  readonly conversationId: string;
}) {
  const queue = useConversationStore(({ messageQueue }) => messageQueue);
  const directRunIds = useConversationStore(({ directMessageRunIds }) => directMessageRunIds);
  const updateMessageQueue = useConversationStore((store) => store.updateMessageQueue);
  const skipInterruptedMessage = useConversationStore((store) => store.skipInterruptedMessage);
  const edits = useQueuedEdits();
  const [isExpanded, setIsExpanded] = useState(false);
  const [isBusy, setIsBusy] = useState(false);

  const waiting = waitingQueueMessages(queue, directRunIds, projectId, conversationId);
  const [first] = waiting;
  if (!first) return null;
  const pauseReason = queue.paused[messageKey(first)];
  const next = pauseReason && waiting.find(({ status }) => status === 'queued');
  // Whoever has just sent a message looks for it, who edits one shall not lose it from sight, and
  // who lets a paused queue go on has to see with what.
  const listed = waiting.filter(
    (message) =>
      [first, next, waiting.at(-1)].includes(message) || edits[editKey(message)] !== undefined,
  );
  const hidden = waiting.length - listed.length;

  const whileBusy = async <T,>(action: () => Promise<T>): Promise<T> => {
    setIsBusy(true);
    try {
      return await action();
    } finally {
      setIsBusy(false);
    }
  };
  const controls: QueueControls = {
    isBusy,
    pauseReason,
    update: (command) => whileBusy(() => updateMessageQueue(command)),
    send: ({ id, status }) =>
      whileBusy(async () => {
        const isReady =
          status !== 'interrupted' || (await updateMessageQueue({ type: 'retry', id }));
        if (isReady) await updateMessageQueue({ type: 'resume', projectId, conversationId });
      }),
  };
  return (
    <section className="queue" aria-label="待发消息队列">
      {next && (
        <div className="queue-why">
          <span className="cut grow" title={pauseReason}>
            {pauseReason}
          </span>
          <Button
            isSmall
            disabled={isBusy}
            onClick={() => whileBusy(() => skipInterruptedMessage(projectId, conversationId))}
          >
            {first.status === 'interrupted' ? '跳过未完成的，继续发送' : '继续发送'}
          </Button>
        </div>
      )}
      {(isExpanded ? waiting : listed).map((message) => (
        <QueueRow
          key={message.id}
          message={message}
          isFirst={message === first}
          controls={controls}
        />
      ))}
      {hidden > 0 && (
        <button type="button" className="queue-more" onClick={() => setIsExpanded(!isExpanded)}>
          {isExpanded ? '收起' : `展开其余 ${hidden} 条`}
        </button>
      )}
    </section>
  );
}
