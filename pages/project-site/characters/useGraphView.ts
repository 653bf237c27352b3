import {
  type FocusEvent,
  type MouseEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';

/** How far a graph is moved, in pixels, and how much it is enlarged. */
interface GraphView {
  readonly x: number;
  readonly y: number;
  readonly scale: number;
}

const AT_REST: GraphView = { x: 0, y: 0, scale: 1 };
const GRAPH_MIN_SCALE = 0.6;
const GRAPH_MAX_SCALE = 2.2;
const GRAPH_SCALE_STEP = 0.15;
const GRAPH_DRAG_THRESHOLD = 4;
/** A wheel turns by about as much at once, a touchpad little by little. */
const WHEEL_STEP = 100;
const ROOM_AROUND_FOCUS = 12;

const zoomed = (view: GraphView, steps: number): GraphView => ({
  ...view,
  scale: Math.min(
    GRAPH_MAX_SCALE,
    Math.max(GRAPH_MIN_SCALE, view.scale + steps * GRAPH_SCALE_STEP),
  ),
});

/** How far something has to move to lie between two edges. */
const wayInto = (start: number, end: number, first: number, last: number): number => {
  if (start < first) return first - start + ROOM_AROUND_FOCUS;
  return end > last ? last - end - ROOM_AROUND_FOCUS : 0;
};

/** Lets the author move and enlarge what a frame shows, by mouse, touchpad and keyboard. */
export function useGraphView(frame: RefObject<HTMLElement | null>) {
  const [view, setView] = useState(AT_REST);
  const [isDragging, setDragging] = useState(false);
  const latest = useRef(view);
  latest.current = view;
  const hasMoved = useRef(false);

  // React's own listener could not keep the page from scrolling.
  useEffect(() => {
    const element = frame.current;
    if (!element) return;
    let travel = 0;
    const turn = (event: WheelEvent) => {
      const { deltaY } = event;
      const isAtEnd = zoomed(latest.current, -Math.sign(deltaY)).scale === latest.current.scale;
      // A tall graph fills the panel: where the zoom ends the page scrolls on, and keeps scrolling.
      if (isAtEnd || !event.cancelable) return;
      event.preventDefault();
      travel = (travel * deltaY > 0 ? travel : 0) + deltaY;
      const steps = Math.trunc(travel / WHEEL_STEP);
      travel -= steps * WHEEL_STEP;
      if (steps) setView((before) => zoomed(before, -steps));
    };
    element.addEventListener('wheel', turn, { passive: false });
    return () => element.removeEventListener('wheel', turn);
  }, [frame]);

  const onPointerDown = (press: PointerEvent<HTMLElement>) => {
    hasMoved.current = false;
    // A press beyond the inner edge is one on a scrollbar.
    const isOnBar =
      press.target === press.currentTarget &&
      press.nativeEvent.offsetY > press.currentTarget.clientHeight;
    if (press.button !== 0 || isOnBar) return;
    const start = latest.current;
    const released = new AbortController();
    const { signal } = released;
    const drag = (event: globalThis.PointerEvent) => {
      const x = event.clientX - press.clientX;
      const y = event.clientY - press.clientY;
      if (Math.abs(x) + Math.abs(y) > GRAPH_DRAG_THRESHOLD) hasMoved.current = true;
      setView((before) => ({ ...before, x: start.x + x, y: start.y + y }));
    };
    const release = () => {
      released.abort();
      setDragging(false);
    };
    setDragging(true);
    window.addEventListener('pointermove', drag, { signal });
    window.addEventListener('pointerup', release, { signal });
    window.addEventListener('pointercancel', release, { signal });
  };

  /** The click that ends a drag opens nobody. Keys click without a press. */
  const onClickCapture = (event: MouseEvent) => {
    if (hasMoved.current && event.detail > 0) event.stopPropagation();
  };

  /** Whoever is reached by key comes into sight. */
  const onFocus = ({ target, currentTarget }: FocusEvent) => {
    if (!target.matches(':focus-visible')) return;
    const seen = currentTarget.getBoundingClientRect();
    const at = target.getBoundingClientRect();
    const x = wayInto(at.left, at.right, seen.left, seen.right);
    const y = wayInto(at.top, at.bottom, seen.top, seen.bottom);
    if (!x && !y) return;
    flushSync(() => setView((before) => ({ ...before, x: before.x + x, y: before.y + y })));
    target.scrollIntoView({ block: 'nearest' });
  };

  const reset = () => setView(AT_REST);
  return {
    view,
    isDragging,
    zoom: (steps: number) => setView((before) => zoomed(before, steps)),
    reset,
    handlers: { onPointerDown, onClickCapture, onFocus, onDoubleClick: reset },
  };
}
