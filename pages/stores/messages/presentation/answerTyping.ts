import type { RunEventOf } from '../../../../shared/records/runEvent';
import { PLACEHOLDER_TEXT } from '../threadMessage';
import type { GrowingReply, Unrolling } from './growingReply';
import { nextTypewriterChunk } from './streamPacing';
import { commonPrefixLength, newPartOf, type StreamState } from './streamRepeats';

interface Answer extends StreamState {
  /** Received and not yet typed out. */
  waiting: string;
  /** As much of it as the author has watched coming in while the run worked. */
  watched: string;
  messageId?: string;
  isTyping: boolean;
}

type Delta = Pick<RunEventOf<'assistant-delta'>, 'messageId' | 'delta' | 'sequence'>;

export interface AnswerTyping extends Unrolling {
  add(key: string, delta: Delta): void;
  /** Takes the whole text so far. */
  replace(key: string, content: string): void;
  /** The run has its result: the answer takes the place of its steps. */
  begin(key: string): void;
  isTyping(key: string): boolean;
}

/**
 * While the run works its answer stands below the steps, as far as it has come. Then it is typed
 * out, from where the author has read already.
 */
export function answerTyping(
  reply: GrowingReply,
  schedule: () => void,
  onShown: (key: string) => void,
): AnswerTyping {
  const answers = new Map<string, Answer>();

  const answerOf = (key: string): Answer => {
    const answer = answers.get(key) ?? {
      waiting: '',
      watched: '',
      isTyping: false,
      isAuthoritative: false,
    };
    answers.set(key, answer);
    return answer;
  };
  const shown = (key: string) => {
    const content = reply.find(key)?.content ?? '';
    return content === PLACEHOLDER_TEXT ? '' : content;
  };
  const type = (key: string, answer: Answer) => {
    const { chunk, rest } = nextTypewriterChunk(answer.waiting);
    answer.waiting = rest;
    reply.write(key, (message) => ({ ...message, content: message.content + chunk }));
    if (!rest) onShown(key);
  };
  const enqueue = (key: string, answer: Answer, text: string) => {
    if (!text) return;
    const isFirst = answer.isTyping && !answer.waiting && !shown(key);
    answer.waiting += text;
    if (isFirst) type(key, answer);
    schedule();
  };
  const hasStep = ({ isTyping, waiting, watched }: Answer) => waiting !== (isTyping ? '' : watched);

  return {
    add(key, { messageId, delta, sequence }) {
      if (messageId !== (answers.get(key)?.messageId ?? messageId)) {
        answers.delete(key);
        reply.write(key, ({ pendingAnswerText: _, ...message }) => ({ ...message, content: '' }));
      }
      const answer = answerOf(key);
      answer.messageId = messageId;
      const text = newPartOf(answer, shown(key) + answer.waiting, delta, sequence);
      enqueue(key, answer, text);
    },
    replace(key, content) {
      const answer = answerOf(key);
      const known = shown(key) + answer.waiting;
      answer.isAuthoritative = true;
      if (content.startsWith(known)) {
        enqueue(key, answer, content.slice(known.length));
      } else if (answer.isTyping) {
        answer.waiting = '';
        answer.isTyping = false;
        reply.write(key, (message) => ({ ...message, content }));
      } else {
        answer.waiting = content;
        schedule();
      }
    },
    begin(key) {
      const answer = answerOf(key);
      if (answer.isTyping) return;
      answer.isTyping = true;
      const seen = commonPrefixLength(answer.watched, answer.waiting);
      const content = answer.waiting.slice(0, seen);
      answer.waiting = answer.waiting.slice(seen);
      reply.write(key, ({ pendingAnswerText: _, ...message }) => ({
        ...message,
        content,
        presentationPhase: 'responding',
      }));
      if (answer.waiting) type(key, answer);
      else onShown(key);
      schedule();
    },
    isTyping: (key) => answers.get(key)?.isTyping ?? false,
    step() {
      for (const [key, answer] of [...answers].filter(([, waiting]) => hasStep(waiting))) {
        if (answer.isTyping) {
          type(key, answer);
          continue;
        }
        const pendingAnswerText = answer.waiting;
        answer.watched = pendingAnswerText;
        reply.write(key, (message) => ({ ...message, pendingAnswerText }));
      }
    },
    hasWaiting: (key) => Boolean(answers.get(key)?.waiting),
    isBusy: () => [...answers.values()].some(hasStep),
    showAll: (key) => void answers.delete(key),
    forget: (key) => void (key === undefined ? answers.clear() : answers.delete(key)),
  };
}
