import type { ModelTraceItem, RunEventOf } from '../../../../shared/records/runEvent';
import { isSameThought } from '../traceEvents';
import type { GrowingReply, Unrolling } from './growingReply';
import { nextTypewriterChunk } from './streamPacing';
import { newPartOf, type StreamState } from './streamRepeats';

interface ThoughtDetails {
  readonly at: string;
  readonly title?: string;
  readonly reasoningSource?: string;
}

interface Thought extends ThoughtDetails, StreamState {
  /** Received and not yet shown. */
  waiting: string;
}
type Snapshot = Omit<RunEventOf<'thinking-snapshot'>, 'type'>;

export interface ThoughtTyping extends Unrolling {
  add(key: string, delta: Omit<RunEventOf<'thinking-delta'>, 'type'>): void;
  /** Takes a thought as it stands now. */
  replace(key: string, snapshot: Snapshot): void;
  /** Takes a thought from the record of the run, where it may have another id than live. */
  settle(key: string, at: string, item: ModelTraceItem): void;
}

/** The first piece of a thought appears at once, later ones are typed. */
export function thoughtTyping(
  reply: GrowingReply,
  schedule: () => void,
  onShown: (key: string) => void,
): ThoughtTyping {
  const conversations = new Map<string, Map<string, Thought>>();

  const thoughtOf = (key: string, id: string, details: ThoughtDetails): Thought => {
    const thoughts = conversations.get(key) ?? new Map<string, Thought>();
    conversations.set(key, thoughts);
    const { at, title, reasoningSource } = details;
    const thought = thoughts.get(id) ?? {
      at,
      title,
      reasoningSource,
      waiting: '',
      isAuthoritative: false,
    };
    thoughts.set(id, thought);
    return thought;
  };
  const shown = (key: string, id: string) =>
    reply.items(key).find((item) => item.id === id)?.text ?? '';
  const known = (key: string, id: string) =>
    shown(key, id) + (conversations.get(key)?.get(id)?.waiting ?? '');

  const write = (key: string, id: string, text: string, details: ThoughtDetails) => {
    const { at, title, reasoningSource } = details;
    const before = reply.items(key).find((item) => item.id === id);
    reply.writeItem(key, at, {
      ...before,
      id,
      at,
      kind: 'thinking',
      title: title ?? before?.title ?? '思考',
      text,
      ...(reasoningSource && { reasoningSource }),
    });
  };
  const enqueue = (key: string, id: string, text: string, thought: Thought) => {
    if (!text) return;
    if (!thought.waiting && !shown(key, id)) write(key, id, text, thought);
    else thought.waiting += text;
    schedule();
  };
  const replace: ThoughtTyping['replace'] = (key, { itemId: id, content, ...details }) => {
    const thought = thoughtOf(key, id, details);
    const before = known(key, id);
    thought.isAuthoritative = true;
    if (content.startsWith(before)) {
      enqueue(key, id, content.slice(before.length), thought);
      return;
    }
    thought.waiting = '';
    write(key, id, content, details);
  };
  const waitingIn = (thoughts: ReadonlyMap<string, Thought> = new Map()) =>
    [...thoughts].filter(([, { waiting }]) => waiting !== '');

  return {
    add(key, { itemId: id, delta, sequence, ...details }) {
      const thought = thoughtOf(key, id, details);
      enqueue(key, id, newPartOf(thought, known(key, id), delta, sequence), thought);
    },
    replace,
    settle(key, at, { id, text = '', title, reasoningSource }) {
      const live = reply
        .items(key)
        .find((item) => item.kind === 'thinking' && isSameThought(known(key, item.id), text));
      replace(key, { at, itemId: live?.id ?? id, content: text, title, reasoningSource });
    },
    step() {
      for (const [key, thoughts] of [...conversations]) {
        for (const [id, thought] of waitingIn(thoughts)) {
          const { chunk, rest } = nextTypewriterChunk(thought.waiting);
          thought.waiting = rest;
          write(key, id, shown(key, id) + chunk, thought);
          if (!rest) onShown(key);
        }
      }
    },
    hasWaiting: (key) => waitingIn(conversations.get(key)).length > 0,
    isBusy: () => [...conversations.values()].some((thoughts) => waitingIn(thoughts).length > 0),
    showAll(key) {
      for (const [id, thought] of waitingIn(conversations.get(key))) {
        write(key, id, shown(key, id) + thought.waiting, thought);
      }
      conversations.delete(key);
    },
    forget: (key) => void (key === undefined ? conversations.clear() : conversations.delete(key)),
  };
}
