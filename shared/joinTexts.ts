import { diffPatch, patch, stripPatch } from 'node-diff3';

/** A text with what two have changed in it, as long as neither has touched a line of the other. */
export function joinTexts(before: string, own: string, others: string): string | undefined {
  const lines = before.split('\n');
  const changes = [own, others].flatMap((text) => stripPatch(diffPatch(lines, text.split('\n'))));
  // What both have done counts once.
  const each = new Map(changes.map((change) => [JSON.stringify(change), change])).values();
  const inOrder = [...each].sort((a, b) => a.buffer1.offset - b.buffer1.offset);
  let free = 0;
  for (const { buffer1: touched } of inOrder) {
    if (touched.offset < free) return;
    // What two add in one place has no order.
    free = touched.offset + Math.max(touched.length, 1);
  }
  return patch(lines, inOrder).join('\n');
}
