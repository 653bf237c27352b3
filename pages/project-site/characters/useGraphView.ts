import {
  type FocusEvent,
  type MouseEvent,
  type PointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useRef,
  useState,
} from 'react';
import { followPointer } from '../../kit/followPointer';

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

/**
 * Lets the author move and enlarge a canvas behind a frame, by mouse, touchpad and keyboard. Where it
 * stands is written to the canvas alone: to move it must not draw anything anew.
 */
export function useGraphView(
  frame: RefObject<HTMLElement | null>,
  canvas: RefObject<HTMLElement | null>,
) {
  const [scale, setScale] = useState(AT_REST.scale);
  const [isDragging, setDragging] = useState(false);
  const view = useRef(AT_REST);
  const hasMoved = useRef(false);

  const show = useCallback(
    (next: GraphView) => {
      view.current = next;
      setScale(next.scale);
      const { x, y } = next;
      const transform = `translate(${x}px, ${y}px) scale(${next.scale})`;
      if (canvas.current) canvas.current.style.transform = transform;
    },
    [canvas],
  );

  // React's own listener could not keep the page from scrolling.
  useEffect(() => {
    const element = frame.current;
    if (!element) return;
    let travel = 0;
    const turn = (event: WheelEvent) => {
      const { deltaY } = event;
      const isAtEnd = zoomed(view.current, -Math.sign(deltaY)).scale === view.current.scale;
      // A tall graph fills the panel: where the zoom ends the page scrolls on, and keeps scrolling.
      if (isAtEnd || !event.cancelable) return;
      event.preventDefault();
      travel = (travel * deltaY > 0 ? travel : 0) + deltaY;
      const steps = Math.trunc(travel / WHEEL_STEP);
      travel -= steps * WHEEL_STEP;
      if (steps) show(zoomed(view.current, -steps));
    };
    element.addEventListener('wheel', turn, { passive: false });
    return () => element.removeEventListener('wheel', turn);
  }, [frame, show]);

  const onPointerDown = (press: PointerEvent<HTMLElement>) => {
    hasMoved.current = false;
    // A press beyond the inner edge is one on a scrollbar.
    const isOnBar =
      press.target === press.currentTarget &&
      press.nativeEvent.offsetY > press.currentTarget.clientHeight;
    if (press.button !== 0 || isOnBar) return;
    const start = view.current;
    const drag = (event: globalThis.PointerEvent) => {
      const x = event.clientX - press.clientX;
      const y = event.clientY - press.clientY;
      if (Math.abs(x) + Math.abs(y) > GRAPH_DRAG_THRESHOLD) hasMoved.current = true;
      show({ ...view.current, x: start.x + x, y: start.y + y });
    };
    setDragging(true);
    followPointer(drag, () => setDragging(false));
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
    show({ ...view.current, x: view.current.x + x, y: view.current.y + y });
    target.scrollIntoView({ block: 'nearest' });
  };

  const reset = () => show(AT_REST);
  return {
    scale,
    isDragging,
    zoom: (steps: number) => show(zoomed(view.current, steps)),
    reset,
    handlers: { onPointerDown, onClickCapture, onFocus, onDoubleClick: reset },
  };
}
