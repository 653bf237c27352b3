import { useCallback, useEffect, useRef, useState } from 'react';
import type { DesktopAuthState } from '../../shared/records/account';
import type { CompanionBootstrap } from '../../shared/records/companion';
import { track } from '../stores/analytics';
import { companionErrorText, FALLBACK_NAME, NOT_CONNECTED, SIGN_IN_FIRST } from './companionTexts';

export type CompanionMessage = NonNullable<CompanionBootstrap['messages']>[number];

interface Chat {
  readonly name: string;
  readonly messages: readonly CompanionMessage[];
  /** How much of the day's messages is used; empty until the service has said so. */
  readonly dailyCount: string;
  readonly error: string;
  readonly isSending: boolean;
}

const EMPTY: Chat = {
  name: FALLBACK_NAME,
  messages: [],
  dailyCount: '',
  error: '',
  isSending: false,
};

type DailyMessages = Pick<CompanionBootstrap, 'dailyMessageCount' | 'dailyMessageCap'>;
const dailyCountOf = ({ dailyMessageCount, dailyMessageCap }: DailyMessages) =>
  `${dailyMessageCount}/${dailyMessageCap}`;

const said = (role: CompanionMessage['role'], bubbles: readonly string[]): CompanionMessage => ({
  role,
  bubbles,
  at: new Date().toISOString(),
});

const tell = (eventName: string, properties: Readonly<Record<string, unknown>>) =>
  track(eventName, { surface: 'desktop_pet', ...properties });

const whoIsSignedIn = (state: DesktopAuthState) =>
  state.status === 'signed-in' ? `signed-in:${state.user.id}` : state.status;

/** The short chat with the pet. The service keeps it; of the author's works it learns nothing. */
export function useCompanion() {
  const [isOpen, setIsOpen] = useState(false);
  const [chat, setChat] = useState(EMPTY);
  const [input, setInput] = useState('');
  const openedAt = useRef(0);
  /** Grows whenever somebody signs in or out: an answer begun before belongs to nobody here. */
  const generation = useRef(0);
  const known = useRef<string>(undefined);
  const change = (next: Partial<Chat>) => setChat((before) => ({ ...before, ...next }));

  const showPanel = useCallback((open: boolean) => {
    setIsOpen(open);
    window.quenda?.setPetPanelOpen?.(open).catch(() => {});
  }, []);

  useEffect(
    () =>
      window.quenda?.onDesktopAuthStateChange?.((state) => {
        const now = whoIsSignedIn(state);
        const isSame = known.current === undefined || known.current === now;
        known.current = now;
        if (isSame) return;
        generation.current += 1;
        openedAt.current = 0;
        setChat(EMPTY);
        setInput('');
        showPanel(false);
      }),
    [showPanel],
  );

  const open = async () => {
    showPanel(true);
    const begun = generation.current;
    const fail = (error: string) => change({ messages: [], dailyCount: '', error });
    try {
      const account = await window.quenda?.getDesktopAuthState?.();
      if (account) known.current = whoIsSignedIn(account);
      if (account?.status !== 'signed-in') {
        fail(SIGN_IN_FIRST);
        return;
      }
      const found = await window.quenda?.getCompanionBootstrap?.();
      if (generation.current !== begun) return;
      if (!found) {
        change({ error: NOT_CONNECTED });
        return;
      }
      const messages = found.messages ?? [];
      const name = found.persona?.name || FALLBACK_NAME;
      change({ name, messages, dailyCount: dailyCountOf(found), error: '' });
      openedAt.current = Date.now();
      tell('companion_opened', { source: 'pet', hasHistory: messages.length > 0 });
    } catch (error) {
      if (generation.current === begun) fail(companionErrorText(error));
    }
  };

  const close = () => {
    if (openedAt.current) {
      const durationMs = Date.now() - openedAt.current;
      tell('companion_closed', { durationMs, messageCount: chat.messages.length });
      openedAt.current = 0;
    }
    showPanel(false);
  };

  /** Sends what stands in the field, or a first sentence that was offered. */
  const send = async (starter?: string) => {
    const text = (starter ?? input).trim();
    if (!text || chat.isSending) return;
    const begun = generation.current;
    const sentAt = Date.now();
    const turnIndex = chat.messages.filter(({ role }) => role === 'user').length + 1;
    if (starter === undefined) setInput('');
    setChat((before) => ({
      ...before,
      error: '',
      isSending: true,
      messages: [...before.messages, said('user', [text])],
    }));
    tell('companion_message_sent', {
      inputLength: text.length,
      turnIndex,
      source: 'desktop_pet',
    });
    try {
      const reply = await window.quenda?.sendCompanionMessage?.(text);
      if (generation.current !== begun) return;
      if (!reply) {
        change({ error: NOT_CONNECTED, isSending: false });
        return;
      }
      const { bubbles, sticker, fallback, fallbackReason = 'invalid_json' } = reply;
      const answer = { ...said('assistant', bubbles), ...(sticker && { sticker }) };
      setChat((before) => ({
        ...before,
        isSending: false,
        messages: [...before.messages, answer],
        dailyCount: dailyCountOf(reply),
      }));
      tell('companion_reply_shown', {
        bubbleCount: bubbles.length,
        hasSticker: Boolean(sticker),
        ...(sticker && { stickerTag: sticker }),
        latencyMs: Date.now() - sentAt,
        ...(fallback ? { result: 'fallback', fallbackReason } : { result: 'ok' }),
      });
    } catch (error) {
      if (generation.current !== begun) return;
      tell('companion_reply_shown', {
        bubbleCount: 0,
        hasSticker: false,
        latencyMs: Date.now() - sentAt,
        result: 'error',
        errorCode: 'desktop_pet_error',
      });
      change({ error: companionErrorText(error), isSending: false });
    }
  };

  return { ...chat, isOpen, input, setInput, open, close, send };
}

export type Companion = ReturnType<typeof useCompanion>;
