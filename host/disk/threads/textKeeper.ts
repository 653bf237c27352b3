/** Memory that goes with the next answer of this thread, and is not copied for it. */
export const handedOver: ArrayBuffer[] = [];

/** Much more than a chapter has. */
const PIECE_BYTES = 256 * 1024;

/**
 * Keeps texts for an answer, one behind the other in a few pieces of memory: to give a new piece to
 * each of thousands takes longer than to read them.
 */
export function textKeeper(): (bytes: Uint8Array) => Uint8Array<ArrayBuffer> {
  let piece = new ArrayBuffer(0);
  let used = 0;
  return (bytes) => {
    if (used + bytes.length > piece.byteLength) {
      // Not filled with zeros first: most of the time would go there.
      piece = Buffer.allocUnsafeSlow(Math.max(PIECE_BYTES, bytes.length)).buffer;
      handedOver.push(piece);
      used = 0;
    }
    const text = new Uint8Array(piece, used, bytes.length);
    text.set(bytes);
    used += bytes.length;
    return text;
  };
}
