import { Check, Copy, Square, ThumbsDown, ThumbsUp, Volume2, Zap } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/Button';
import { copyTextToClipboard } from '../../kit/clipboard';
import { Icon } from '../../kit/Icon';
import { track } from '../../stores/analytics';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import type { ThreadMessage } from '../../stores/messages/threadMessage';
import { toast } from '../../stores/toastStore';

const COPIED_MS = 1400;

function CopyButton({ text }: { readonly text: string }) {
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setIsCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = async () => {
    if (!text) return;
    try {
      await copyTextToClipboard(text);
      setIsCopied(true);
      track('run_result_copied', {
        copyKind: 'reply',
        copyLength: text.length,
        source: 'answer_actions',
      });
    } catch (error) {
      useConversationStore
        .getState()
        .showNotice('复制失败', errorText(error, '未能复制消息内容。'));
    }
  };
  return (
    <IconButton
      isSmall
      icon={isCopied ? Check : Copy}
      title={isCopied ? '已复制' : '复制回复'}
      onClick={copy}
    />
  );
}

function ReadAloudButton({ text }: { readonly text: string }) {
  const [isSpeaking, setIsSpeaking] = useState(false);
  const hasSpoken = useRef(false);
  useEffect(
    () => () => {
      if (hasSpoken.current) speechSynthesis.cancel();
    },
    [],
  );
  const toggle = () => {
    if (isSpeaking) {
      speechSynthesis.cancel();
      setIsSpeaking(false);
      return;
    }
    if (!('speechSynthesis' in window)) {
      toast.error('当前环境暂不支持朗读。');
      return;
    }
    const utterance = new SpeechSynthesisUtterance(text);
    utterance.lang = 'zh-CN';
    utterance.onend = () => setIsSpeaking(false);
    utterance.onerror = () => setIsSpeaking(false);
    hasSpoken.current = true;
    setIsSpeaking(true);
    speechSynthesis.speak(utterance);
  };
  return (
    <IconButton
      isSmall
      icon={isSpeaking ? Square : Volume2}
      title={isSpeaking ? '停止朗读' : '朗读回复'}
      onClick={toggle}
    />
  );
}

const ratings = [
  { rating: 'positive', title: '有帮助', icon: ThumbsUp },
  { rating: 'negative', title: '没有帮助', icon: ThumbsDown },
] as const;

function RatingButtons() {
  const [chosen, setChosen] = useState<(typeof ratings)[number]['rating']>();
  return ratings.map(({ rating, title, icon }) => (
    <IconButton
      key={rating}
      isSmall
      icon={icon}
      title={title}
      aria-pressed={rating === chosen}
      onClick={() => {
        if (chosen) return;
        setChosen(rating);
        track('run_feedback_submitted', { source: 'conversation', rating });
      }}
    />
  ));
}

/** What can be done with a finished reply, and what it has cost. */
export function AnswerActions({
  message: { content, failure },
  chargedPoints = 0,
}: {
  readonly message: ThreadMessage;
  readonly chargedPoints?: number;
}) {
  return (
    <div className="answer-actions">
      <CopyButton text={content} />
      {!failure && content.trim() && (
        <>
          <ReadAloudButton text={content} />
          <RatingButtons />
        </>
      )}
      {chargedPoints > 0 && (
        <span className="cost num" role="note" aria-label={`本轮消耗 ${chargedPoints} 算力`}>
          <Icon of={Zap} size={12} />
          {chargedPoints} 算力
        </span>
      )}
    </div>
  );
}
