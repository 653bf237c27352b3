/** A fenced block of a reply, with its place in the text. */
export interface FencedBlock {
  /** What stands behind the opening fence, trimmed and in lower case. */
  readonly info: string;
  readonly body: string;
  readonly from: number;
  readonly to: number;
}

/**
 * Models forget the closing fence. Then the next block's own fence ends a block, or in the last one the
 * JSON that it holds.
 */
const FENCED = /```([^`\n]*)\n(?:([\s\S]*?)(?:```(?![a-z])|(?=```[a-z]))|([\s\S]*\}|[\s\S]*))/gi;

export const fencedBlocks = (reply: string): FencedBlock[] =>
  [...reply.matchAll(FENCED)].map(({ index, 0: whole, 1: info = '', 2: body, 3: open = '' }) => ({
    info: info.trim().toLowerCase(),
    body: body ?? open,
    from: index,
    to: index + whole.length,
  }));

/** The reply without these blocks; what followed the last words goes with them. */
export function withoutBlocks(reply: string, blocks: readonly FencedBlock[]): string {
  if (blocks.length === 0) return reply;
  let at = 0;
  let kept = '';
  for (const { from, to } of blocks) {
    kept += reply.slice(at, from);
    at = to;
  }
  return (kept + reply.slice(at)).trimEnd();
}
