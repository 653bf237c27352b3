/**
 * A place in a reply, told by the signs before it. When its run ends the reply is drawn anew, among
 * other elements and in another size, but with the same words.
 */
type Place = number;

const signsIn = (text: string) => text.replace(/\s+/g, '').length;

function placeOfPoint(reply: Element, node: Node, offset: number): Place {
  const before = document.createRange();
  before.setStart(reply, 0);
  before.setEnd(node, offset);
  return signsIn(before.toString());
}

function rangeAt(reply: Element, place: Place): Range {
  const range = document.createRange();
  range.selectNodeContents(reply);
  range.collapse(false);
  const texts = document.createTreeWalker(reply, NodeFilter.SHOW_TEXT);
  let left = place;
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const words = text.nodeValue ?? '';
    const signs = signsIn(words);
    if (left >= signs) {
      left -= signs;
      continue;
    }
    let offset = 0;
    for (; left > 0 || /\s/.test(words[offset] ?? ''); offset += 1) {
      if (/\S/.test(words[offset] ?? '')) left -= 1;
    }
    range.setStart(text, offset);
    range.collapse(true);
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
