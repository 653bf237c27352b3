import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { firstTurnBelow } from '../../stores/messages/turnElements';

/** The line of the view at which people read. */
const READING_LINE = 0.28;

/** The turn that the author is reading, measured at most once a frame. */
export function useActiveTurn(element: RefObject<HTMLElement | null>, isWanted: boolean) {
  const [activeTurnId, setActiveTurnId] = useState<string>();
  const frame = useRef(0);

  const measure = useCallback(() => {
    if (!isWanted || frame.current) return;
    frame.current = requestAnimationFrame(() => {
      frame.current = 0;
      if (element.current) setActiveTurnId(turnAtReadingLine(element.current));
    });
  }, [element, isWanted]);

  useEffect(() => {
    measure();
    return () => {
      cancelAnimationFrame(frame.current);
      frame.current = 0;
    };
  }, [measure]);

  return { activeTurnId: isWanted ? activeTurnId : undefined, measure };
}

function turnAtReadingLine(thread: HTMLElement): string | undefined {
  const view = thread.getBoundingClientRect();
  const line = view.top + view.height * READING_LINE;
  const { turns, at } = firstTurnBelow(thread, view.top);
  let nearest: string | undefined;
  let distance = Number.POSITIVE_INFINITY;
  for (let index = at; index < turns.length; index += 1) {
    const { top = 0, bottom = 0 } = turns[index]?.getBoundingClientRect() ?? {};
    if (top >= view.bottom) break;
    const away =
      top <= line && bottom >= line ? 0 : Math.min(Math.abs(top - line), Math.abs(bottom - line));
    if (away < distance) {
      distance = away;
      nearest = turns[index]?.dataset.turnId;
    }
  }
  return nearest;
}
