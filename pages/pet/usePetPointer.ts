import { type PointerEvent, useEffect, useRef, useState } from 'react';
import type { PetAnimation } from '../../shared/records/pet';
import {
  draggedScale,
  figureScale,
  handleAnchor,
  handlePlace,
  inwardOffset,
  isInCorner,
  type Point,
  type Size,
  scaleOfWindow,
} from './petGeometry';

const STOP_RUNNING_MS = 160;

const onScreen = ({ screenX, screenY }: PointerEvent): Point => ({ x: screenX, y: screenY });
const inPage = ({ clientX, clientY }: PointerEvent): Point => ({ x: clientX, y: clientY });

interface Press {
  last: Point;
  hasMoved: boolean;
}

/** One drags the pet by its body, scales it by its corner, and clicks it to talk with it. */
export function usePetPointer(size: Size, onClick: () => void) {
  const [scale, setScale] = useState(() => scaleOfWindow(size));
  const [isHandleShown, setIsHandleShown] = useState(false);
  const [offset, setOffset] = useState(0);
  const [running, setRunning] = useState<PetAnimation>();
  const press = useRef<Press>(undefined);
  const resize = useRef<{ readonly from: Point; readonly scale: number }>(undefined);
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => setScale(scaleOfWindow(size)), [size]);
  useEffect(() => () => clearTimeout(rest.current), []);

  const shownScale = figureScale(scale, size);
  const anchor = handleAnchor(shownScale, size);

  const askForScale = async (event: PointerEvent, from: Point, scaleAtStart: number) => {
    const wanted = draggedScale(scaleAtStart, from, onScreen(event));
    setScale(wanted);
    setOffset(inwardOffset(wanted, inPage(event), anchor));
    const answer = await window.quenda?.resizePetWindow?.({ scale: wanted }).catch(() => undefined);
    if (!answer) return;
    setScale(answer.scale);
    if (answer.scale <= 1) setOffset(0);
  };

  const drag = (event: PointerEvent, held: Press) => {
    const point = onScreen(event);
    const delta = { x: point.x - held.last.x, y: point.y - held.last.y };
    if (Math.abs(delta.x) + Math.abs(delta.y) < 1) return;
    held.last = point;
    held.hasMoved = true;
    window.quenda?.movePetWindow?.(delta).catch(() => {});
    if (Math.abs(delta.x) > Math.abs(delta.y)) {
      setRunning(delta.x > 0 ? 'running-right' : 'running-left');
    }
  };

  /** Ends a press or a change of size. Answers the press. */
  const letGo = (): Press | undefined => {
    const held = press.current;
    if (resize.current) setOffset(0);
    if (held) rest.current = setTimeout(() => setRunning(undefined), STOP_RUNNING_MS);
    press.current = undefined;
    resize.current = undefined;
    return held;
  };

  return {
    scale: shownScale,
    /** What the pet does while it is dragged. */
    running,
    handle: isHandleShown ? handlePlace(anchor, offset, size) : undefined,
    listeners: {
      onPointerDown(event: PointerEvent) {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        if (resize.current || isInCorner(inPage(event), anchor)) {
          resize.current = { from: onScreen(event), scale };
        } else {
          press.current = { last: onScreen(event), hasMoved: false };
          clearTimeout(rest.current);
        }
      },
      onPointerMove(event: PointerEvent) {
        // A menu that has opened meanwhile took the release, as after a Ctrl+click on macOS.
        if (event.buttons === 0) letGo();
        if (resize.current) {
          void askForScale(event, resize.current.from, resize.current.scale);
          return;
        }
        if (press.current) drag(event, press.current);
        setIsHandleShown(isInCorner(inPage(event), anchor));
      },
      onPointerUp(event: PointerEvent) {
        if (resize.current) setIsHandleShown(isInCorner(inPage(event), anchor));
        const held = letGo();
        if (held && !held.hasMoved) onClick();
      },
      onPointerLeave() {
        if (!resize.current) setIsHandleShown(false);
      },
      onDoubleClick() {
        window.quenda?.showMainWindow?.().catch(() => {});
      },
    },
  };
}
