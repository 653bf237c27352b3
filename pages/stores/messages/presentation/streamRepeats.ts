/** Lengths in UTF-16 units. */
const SHORTEST_REPEAT = 4;
const SHORTEST_CONTAINED = 16;
const REWRITE_PREFIX = 12;
const SHORTEST_CHINESE_OVERLAP = 2;

const CHINESE = /[\u3400-\u9fff]/;

export function commonPrefixLength(a: string, b: string): number {
  const end = Math.min(a.length, b.length);
  for (let i = 0; i < end; i += 1) if (a[i] !== b[i]) return i;
  return end;
}

/** The longest end of the known text that is also a beginning of the new one. */
function overlapOf(known: string, incoming: string): string {
  for (let length = Math.min(known.length, incoming.length); length > 0; length -= 1) {
    const start = incoming.slice(0, length);
    if (known.endsWith(start)) return start;
  }
  return '';
}

const isRepeat = (known: string, incoming: string, isAuthoritative: boolean) =>
  (incoming.length >= SHORTEST_REPEAT &&
    (known.endsWith(incoming) || known.startsWith(incoming))) ||
  ((isAuthoritative || incoming.length >= SHORTEST_CONTAINED) && known.includes(incoming));

/**
 * What of an incoming piece is new: streams repeat themselves after a reconnection, send the whole
 * text so far, or start over. Of a text that a snapshot has told, whatever it contains is a repeat.
 */
export function dedupeStreamDelta(
  known: string,
  incoming: string,
  { isAuthoritative = false } = {},
): string {
  if (!incoming || !known) return incoming;
  if (incoming.startsWith(known)) return incoming.slice(known.length);
  if (isRepeat(known, incoming, isAuthoritative)) return '';
  const shared = commonPrefixLength(known, incoming);
  if (shared >= REWRITE_PREFIX && shared < Math.min(known.length, incoming.length)) return '';
  const overlap = overlapOf(known, incoming);
  const isMeaningful =
    overlap.length >= SHORTEST_REPEAT ||
    (overlap.length >= SHORTEST_CHINESE_OVERLAP && CHINESE.test(overlap));
  return isMeaningful ? incoming.slice(overlap.length) : incoming;
}

/** What is known of a stream besides its text. */
export interface StreamState {
  /** Its text so far was told in a snapshot. */
  isAuthoritative: boolean;
  /** The number of its last piece. */
  sequence?: number;
}

/** Pieces that come in their order repeat nothing, even if an author's text repeats itself. */
export function newPartOf(
  stream: StreamState,
  known: string,
  incoming: string,
  sequence = 0,
): string {
  const isNext = sequence > (stream.sequence ?? 0);
  if (isNext) stream.sequence = sequence;
  return isNext && !stream.isAuthoritative ? incoming : dedupeStreamDelta(known, incoming, stream);
}
