import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createThreadScroll } from './threadScroll';

/** A scrolling element as the browser keeps it: never scrolled further than there is text. */
class Thread extends EventTarget {
  clientHeight = 600;
  #scrollHeight = 1000;
  #scrollTop = 0;
  get scrollHeight() {
    return this.#scrollHeight;
  }
  get scrollTop() {
    return Math.min(this.#scrollTop, this.#scrollHeight - this.clientHeight);
  }
  grow(pixels: number) {
    this.#scrollTop = this.scrollTop;
    this.#scrollHeight += pixels;
  }
  scrollTo({ top }: { readonly top: number }) {
    this.#scrollTop = top;
  }
}

let onResize: () => void;
beforeEach(() => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(callback: () => void) {
        onResize = callback;
      }
      observe() {}
    },
  );
  vi.stubGlobal('requestAnimationFrame', (action: () => void) => action());
});
afterEach(() => vi.unstubAllGlobals());

function openThread(isRunning: boolean) {
  const thread = new Thread();
  const scroll = createThreadScroll({
    currentKey: () => 'book:1',
    isRunning: () => isRunning,
    hasMessages: () => true,
    pendingRestoreKey: () => null,
    clearPendingRestore: () => {},
  });
  scroll.setThreadScrollElement(thread as unknown as HTMLElement);
  return { thread, scroll };
}

test('the end stays in view above a composer that grows line by line', () => {
  const { thread, scroll } = openThread(false);
  for (const height of [600, 580, 560]) {
    thread.clientHeight = height;
    onResize();
    // The page hears of this scroll when the next line has come.
    thread.clientHeight = height - 20;
    scroll.handleThreadScroll();
  }
  onResize();
  expect(thread.scrollTop).toBe(1000 - 540);
});

test('what comes below the last reply is seen from the end of the thread, and moves nobody else', () => {
  const { thread, scroll } = openThread(false);
  thread.grow(80);
  scroll.keepEndInView();
  expect(thread.scrollTop).toBe(1080 - 600);
  thread.scrollTo({ top: 100 });
  scroll.handleThreadScroll();
  thread.grow(80);
  scroll.keepEndInView();
  expect(thread.scrollTop).toBe(100);
});

test('a reply is followed while the room for it changes, until the author looks back', () => {
  const { thread, scroll } = openThread(true);
  scroll.follow('book:1');
  scroll.requestThreadScrollToBottom();
  expect(thread.scrollTop).toBe(400);

  // The emptied composer gives its lines back; before the page hears of it, the reply has grown.
  thread.clientHeight = 660;
  onResize();
  thread.grow(200);
  scroll.handleThreadScroll();
  scroll.requestThreadScrollToBottom();
  expect(thread.scrollTop).toBe(540);

  thread.scrollTo({ top: 100 });
  scroll.handleThreadScroll();
  scroll.requestThreadScrollToBottom();
  expect(thread.scrollTop).toBe(100);
});

test('a reply is followed whose message has left the queue above the composer', () => {
  const { thread, scroll } = openThread(true);
  thread.clientHeight = 570;
  scroll.follow('book:1');
  scroll.requestThreadScrollToBottom();

  // The browser moves the view up with the room that is there again, and the page hears of it late.
  thread.clientHeight = 600;
  thread.grow(200);
  scroll.handleThreadScroll();
  scroll.requestThreadScrollToBottom();
  expect(thread.scrollTop).toBe(1200 - 600);
});

test('a reply is followed whose message takes the place of the suggestions at the end', () => {
  const { thread, scroll } = openThread(true);
  scroll.follow('book:1');
  scroll.requestThreadScrollToBottom();

  thread.grow(-60);
  scroll.follow('book:1');
  thread.grow(200);
  scroll.handleThreadScroll();
  scroll.requestThreadScrollToBottom();
  expect(thread.scrollTop).toBe(1140 - 600);
});
