/**
 * A place in a reply, told by the signs before it and the words behind it. When its run ends the reply
 * is drawn anew, among other elements, in another size and perhaps below a new line; its words stay.
 */
interface Place {
  readonly signs: number;
  readonly words: string;
}

const WORDS = 24;

const signsOf = (text: string | null) => (text ?? '').replace(/\s+/g, '');

function placeOfPoint(reply: Element, node: Node, offset: number): Place {
  const before = document.createRange();
  before.setStart(reply, 0);
  before.setEnd(node, offset);
  const signs = signsOf(before.toString()).length;
  return { signs, words: signsOf(reply.textContent).slice(signs, signs + WORDS) };
}

function rangeAt(reply: Element, { signs, words }: Place): Range {
  const range = document.createRange();
  range.selectNodeContents(reply);
  range.collapse(false);
  const found = signsOf(reply.textContent).indexOf(words, signs);
  let left = found < 0 ? signs : found;
  const texts = document.createTreeWalker(reply, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const text = node.nodeValue ?? '';
    const { length } = signsOf(text);
    if (left >= length) {
      left -= length;
      continue;
    }
    let offset = 0;
    for (; left > 0 || /\s/.test(text[offset] ?? ''); offset += 1) {
      if (/\S/.test(text[offset] ?? '')) left -= 1;
    }
    range.setStart(node, offset);
    // With its first letter: between two lines a place without one stands in either of them.
    range.setEnd(node, offset + 1);
    break;
  }
  return range;
}

const topOf = (range: Range) => range.getBoundingClientRect().top;

/** The answer that comes in, or has come in last. */
const latestReply = (thread: HTMLElement) =>
  [...thread.querySelectorAll('.turn:last-of-type .msg-text:not(.bubble)')].at(-1);

/** Notes what the author reads and has selected in the reply. Answers how to find it again. */
export function holdReplyPlace(thread: HTMLElement): (keepsView: boolean) => void {
  const reply = latestReply(thread);
  if (!reply) return () => {};
  const placeIn = (node: Node | null | undefined, offset = 0) =>
    node && reply.contains(node) ? placeOfPoint(reply, node, offset) : undefined;

  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = getSelection() ?? {};
  const anchor = isCollapsed ? undefined : placeIn(anchorNode, anchorOffset);
  const focus = placeIn(focusNode, focusOffset);

  // As long as the turn begins in view, nothing above what is read can change.
  const view = thread.getBoundingClientRect().top;
  const { top, left } = reply.getBoundingClientRect();
  const isWithin = (reply.closest('.turn')?.getBoundingClientRect().top ?? view) < view;
  const first = isWithin
    ? document.caretRangeFromPoint(left + 1, Math.max(top, view) + 1)
    : undefined;
  const read = placeIn(first?.startContainer, first?.startOffset);
  const height = first && read !== undefined ? topOf(rangeAt(reply, read)) : 0;

  return (keepsView) => {
    const next = latestReply(thread);
    if (!next) return;
    if (anchor !== undefined && focus !== undefined) {
      const [from, to] = [rangeAt(next, anchor), rangeAt(next, focus)];
      getSelection()?.setBaseAndExtent(
        from.startContainer,
        from.startOffset,
        to.startContainer,
        to.startOffset,
      );
    }
    if (keepsView && read !== undefined) thread.scrollTop += topOf(rangeAt(next, read)) - height;
  };
}
