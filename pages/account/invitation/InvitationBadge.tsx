import { ChevronRight, Coins } from 'lucide-react';
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { Tooltip } from '../../kit/Tooltip';
import { type BadgePlace, keepInWindow, readBadgePlace, storeBadgePlace } from './badgePlace';
import styles from './invitation.module.css';

const LABEL = '邀请好友赚算力';
/** A hand is never quite still: what moves less is a click. */
const DRAG_PX = 4;

const windowSize = () => ({ width: window.innerWidth, height: window.innerHeight });

interface Drag {
  readonly from: { readonly x: number; readonly y: number };
  readonly start: BadgePlace;
  place?: BadgePlace;
}

/** A reminder that friends bring credits. It lies wherever the author puts it, until then out of their way. */
export function InvitationBadge({ onOpen }: { readonly onOpen: () => void }) {
  const [place, setPlace] = useState(() => readBadgePlace(windowSize()));
  const drag = useRef<Drag>(undefined);
  const wasDragged = useRef(false);

  useEffect(() => {
    const stayInWindow = () => setPlace(readBadgePlace(windowSize()));
    window.addEventListener('resize', stayInWindow);
    return () => window.removeEventListener('resize', stayInWindow);
  }, []);

  const begin = (event: PointerEvent<HTMLButtonElement>) => {
    wasDragged.current = false;
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const start = event.currentTarget.getBoundingClientRect();
    drag.current = { from: { x: event.clientX, y: event.clientY }, start };
  };
  const move = (event: PointerEvent<HTMLButtonElement>) => {
    if (!drag.current) return;
    const { from, start } = drag.current;
    const [x, y] = [event.clientX - from.x, event.clientY - from.y];
    if (!drag.current.place && Math.hypot(x, y) <= DRAG_PX) return;
    const size = event.currentTarget.getBoundingClientRect();
    drag.current.place = keepInWindow(
      { left: start.left + x, top: start.top + y },
      windowSize(),
      size,
    );
    setPlace(drag.current.place);
  };
  const end = (isKept: boolean) => {
    const dropped = drag.current?.place;
    drag.current = undefined;
    if (!dropped) return;
    wasDragged.current = true;
    if (isKept) storeBadgePlace(dropped);
  };

  return (
    <Tooltip text={LABEL} side="top">
      <button
        type="button"
        className={classes('invite', styles.badge, !place && styles.isUnmoved)}
        style={place}
        aria-label={LABEL}
        onPointerDown={begin}
        onPointerMove={move}
        onPointerUp={() => end(true)}
        onPointerCancel={() => end(false)}
        onClick={() => {
          if (!wasDragged.current) onOpen();
          wasDragged.current = false;
        }}
      >
        <Icon of={Coins} />
        邀请赚算力
        <Icon of={ChevronRight} size={12} className="faint" />
      </button>
    </Tooltip>
  );
}
