import { isKeyOfProject } from '../../../shared/conversationKey';
import { isRecord } from '../../../shared/jsonValues';
import { holdReplyPlace } from './replyPlace';
import { placeOf, scrollToPlace } from './turnElements';

/** What the controller needs to know of the thread that is shown. */
export interface ThreadScrollHost {
  readonly currentKey: () => string | null;
  readonly isRunning: (key: string) => boolean;
  readonly hasMessages: (key: string) => boolean;
  /** The conversation whose place is to be found again once its messages stand. */
  readonly pendingRestoreKey: () => string | null;
  readonly clearPendingRestore: () => void;
}

const STORAGE_KEY = 'quenda.threadScrollPositions';
/** Scrolling is not to wait for the page's storage. */
const STORED_AFTER = 200;
/** So close to the end counts as the end. */
const BOTTOM_TOLERANCE = 10;
const SCROLL_BAR_WIDTH = 16;
const SCROLL_KEYS: ReadonlySet<string> = new Set([
  'ArrowUp',
  'ArrowDown',
  'PageUp',
  'PageDown',
  'Home',
  'End',
  ' ',
]);

function readPositions(): Map<string, number> {
  try {
    const stored: unknown = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? '{}');
    const entries = Object.entries(isRecord(stored) ? stored : {});
    return new Map(entries.filter((entry): entry is [string, number] => Number.isFinite(entry[1])));
  } catch {
    return new Map();
  }
}

const afterTwoFrames = (action: () => void) =>
  requestAnimationFrame(() => requestAnimationFrame(action));

const isAtBottom = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement) =>
  scrollHeight - scrollTop - clientHeight <= BOTTOM_TOLERANCE;

/**
 * Keeps the thread where the author wants it: at the end while a reply streams in, until the author
 * scrolls away, and else where the conversation was left.
 */
export function createThreadScroll(host: ThreadScrollHost) {
  /** Where each conversation was left: the turn at the top of the view, and how far into it. */
  const positions = readPositions();
  const following = new Set<string>();
  let element: HTMLElement | null = null;
  let isByAuthor = false;
  /** Where our own last scroll led, and how high the view was then. */
  let own = { top: 0, height: 0 };
  let requestedKey: string | null = null;
  let isAtEnd = true;
  let isStoring = false;

  const storePositions = () => {
    isStoring = false;
    try {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(positions)));
    } catch {}
  };
  const savePlace = (key: string, place: number | undefined) => {
    if (place === undefined) positions.delete(key);
    else positions.set(key, place);
    if (!isStoring) setTimeout(storePositions, STORED_AFTER);
    isStoring = true;
  };
  const setFollowing = (key: string, isFollowing: boolean) => {
    if (isFollowing) following.add(key);
    else following.delete(key);
  };

  const scrollToBottom = (key: string) => {
    if (!element || key !== host.currentKey()) return;
    const target = Math.max(0, element.scrollHeight - element.clientHeight);
    // Also where the browser has already moved the view, because there is less to scroll.
    own = { top: target, height: element.clientHeight };
    if (Math.abs(element.scrollTop - target) <= 0.5) return;
    isByAuthor = false;
    element.scrollTo({ top: target, behavior: 'instant' });
  };

  /** The text grows below the view. Only a view that has become higher moves up by itself, and no further. */
  const hasLeftOurs = ({ scrollTop, clientHeight }: HTMLElement) =>
    scrollTop < own.top - Math.max(0, clientHeight - own.height) - 1;

  /** The composer grows over the thread, and pictures come late: its end stays in view. */
  const keepEndInView = () => {
    const key = host.currentKey();
    if (key && (isAtEnd || following.has(key))) scrollToBottom(key);
  };
  const resizing = new ResizeObserver(keepEndInView);

  const onAuthorInput = () => {
    isByAuthor = true;
    const key = host.currentKey();
    if (key) following.delete(key);
  };
  const onWheel = ({ deltaY }: WheelEvent) => {
    if (element && (deltaY < 0 || !isAtBottom(element))) onAuthorInput();
  };
  const onKey = ({ key }: KeyboardEvent) => {
    if (SCROLL_KEYS.has(key)) onAuthorInput();
  };
  const onPress = ({ clientX }: PointerEvent) => {
    const right = element?.getBoundingClientRect().right ?? 0;
    if (clientX > right - SCROLL_BAR_WIDTH) onAuthorInput();
  };
  const listeners = [
    ['wheel', onWheel],
    ['touchmove', onAuthorInput],
    ['keydown', onKey],
    ['pointerdown', onPress],
  ] as const;

  return {
    isFollowing: (key: string) => following.has(key),
    /** With a new message the replies above it change, and the view moves by itself: nobody has left the end yet. */
    follow(key: string) {
      following.add(key);
      if (key === host.currentKey()) own = { top: 0, height: 0 };
    },

    setThreadScrollElement(next: HTMLElement | null) {
      for (const [type, listener] of listeners) {
        element?.removeEventListener(type, listener as EventListener);
        next?.addEventListener(type, listener as EventListener, { passive: true });
      }
      // Of the pictures in it the thread only hears on their way in.
      element?.removeEventListener('load', keepEndInView, true);
      next?.addEventListener('load', keepEndInView, true);
      if (element) resizing.unobserve(element);
      if (next) resizing.observe(next);
      element = next;
    },

    handleThreadScroll() {
      const key = host.currentKey();
      if (!element || !key) return;
      // What a scroll of ours led to is heard late: the composer may have grown once more meanwhile.
      const isOwn = !isByAuthor && isAtEnd && !hasLeftOurs(element);
      isAtEnd = isOwn || isAtBottom(element);
      if (isByAuthor) {
        savePlace(key, isAtEnd ? undefined : placeOf(element));
        setFollowing(key, isAtEnd && host.isRunning(key));
      } else if (!isAtEnd && hasLeftOurs(element)) following.delete(key);
      isByAuthor = false;
    },

    keepEndInView,

    /** Two frames later the new text has its height; requests in between become one. */
    requestThreadScrollToBottom(key = host.currentKey()) {
      const isWaiting = requestedKey !== null;
      requestedKey = key;
      if (isWaiting || key === null) return;
      afterTwoFrames(() => {
        const latest = requestedKey;
        requestedKey = null;
        if (latest !== null && following.has(latest)) scrollToBottom(latest);
      });
    },

    /** The reply is about to be drawn anew: what the author reads in it stays where it is. */
    holdReply(key: string) {
      if (!element || key !== host.currentKey()) return;
      const findAgain = holdReplyPlace(element);
      requestAnimationFrame(() => {
        if (key === host.currentKey()) findAgain(!following.has(key));
      });
    },

    stopAutoFollowAfterFinalScroll: (key: string) =>
      void afterTwoFrames(() => {
        if (following.has(key)) scrollToBottom(key);
        // The next message of the conversation may have begun meanwhile: its reply is followed.
        if (!host.isRunning(key)) following.delete(key);
      }),

    /** Once the thread stands, finds the place where it was left. Answers whether it did. */
    syncAfterRender(): boolean {
      const key = host.currentKey();
      if (!element || !key || key !== host.pendingRestoreKey() || !host.hasMessages(key)) {
        return false;
      }
      const saved = following.has(key) ? undefined : positions.get(key);
      isByAuthor = false;
      isAtEnd = saved === undefined;
      if (saved === undefined || !scrollToPlace(element, saved)) scrollToBottom(key);
      host.clearPendingRestore();
      return true;
    },

    /** Where the conversation was left, unless that was its end. */
    savedPlaceOf: (key: string) => (following.has(key) ? undefined : positions.get(key)),
    clearThreadScrollPosition: (key: string) => savePlace(key, undefined),
    /** A conversation that is left keeps its place, if it had one of its own. */
    refreshSavedThreadScrollPosition(key: string) {
      const place = element && positions.has(key) ? placeOf(element) : undefined;
      if (place !== undefined) savePlace(key, place);
    },
    removeScrollPositionsForProject(projectId: string) {
      for (const key of [...positions.keys()]) {
        if (isKeyOfProject(key, projectId)) savePlace(key, undefined);
      }
    },
    forget(key: string) {
      following.delete(key);
      savePlace(key, undefined);
    },
  };
}

export type ThreadScrollController = ReturnType<typeof createThreadScroll>;
