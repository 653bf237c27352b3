import { ChevronDown } from 'lucide-react';
import { type FormEvent, useEffect, useRef } from 'react';
import { BrandMark } from '../kit/BrandMark';
import { Button } from '../kit/Button';
import { classes } from '../kit/classes';
import { Icon } from '../kit/Icon';
import { stickerOf } from './companionTexts';
import style from './pet.module.css';
import type { Companion, CompanionMessage } from './useCompanion';

const MAX_LENGTH = 500;
const BUBBLE_DELAY_S = 0.28;
const STARTERS = ['今天写什么？', '帮我起个书名', '我卡文了'];

function Said({ message: { role, bubbles, sticker } }: { readonly message: CompanionMessage }) {
  const isMine = role === 'user';
  return (
    <div className={classes(style.said, isMine && style.isMine)}>
      {bubbles.map((bubble, n) => (
        <p
          // biome-ignore lint/suspicious/noArrayIndexKey: what was said stays in its order.
          key={n}
          style={isMine ? undefined : { animationDelay: `${BUBBLE_DELAY_S * n}s` }}
        >
          {bubble}
        </p>
      ))}
      {!isMine && sticker && (
        <span role="img" aria-label="表情">
          {stickerOf(sticker)}
        </span>
      )}
    </div>
  );
}

/** Takes the place of the pet while one talks with it. */
export function PetChat({ companion }: { readonly companion: Companion }) {
  const { name, messages, dailyCount, error, isSending, input, setInput, close, send } = companion;
  const list = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const isEmpty = messages.length === 0 && !isSending && !error;
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever is added is what one wants to read.
  useEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [messages, isSending, error]);
  // The panel has just taken the pet's place, or a reply has come: one goes on talking.
  useEffect(() => {
    if (!isSending) field.current?.focus();
  }, [isSending]);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void send();
  };
  return (
    <section className={style.chat} aria-label={`和${name}聊天`}>
      <header>
        <span className="avatar avatar-brand">
          <BrandMark />
        </span>
        <div className="grow">
          <h2>{name}</h2>
          <p className="fine num">{dailyCount ? `今天已聊 ${dailyCount}` : '陪着你写'}</p>
        </div>
        <button
          type="button"
          className="icon-btn"
          aria-label="收起聊天"
          title="收起聊天"
          onClick={close}
        >
          <Icon of={ChevronDown} />
        </button>
      </header>
      <div ref={list} className={`fill ${style.talk}`}>
        {isEmpty && (
          <div className={style.starters}>
            <p>我在，想聊点什么都可以。</p>
            {STARTERS.map((starter) => (
              <Button key={starter} onClick={() => void send(starter)}>
                {starter}
              </Button>
            ))}
          </div>
        )}
        {messages.map((message) => (
          <Said key={`${message.role}-${message.at}`} message={message} />
        ))}
        {isSending && (
          <div className={style.said}>
            <p>…</p>
          </div>
        )}
        {error && (
          <p className={style.failure} role="alert">
            {error}
          </p>
        )}
      </div>
      <form onSubmit={submit}>
        <input
          ref={field}
          className="input"
          aria-label={`和${name}说话`}
          placeholder="想说什么都行…"
          maxLength={MAX_LENGTH}
          value={input}
          disabled={isSending}
          onChange={(event) => setInput(event.target.value)}
        />
        <Button tone="primary" type="submit" disabled={isSending || input.trim() === ''}>
          发送
        </Button>
      </form>
    </section>
  );
}
