import { type CSSProperties, useRef, useState } from 'react';
import style from './sidebar.module.css';

const GAP = 24;
const MS_PER_PIXEL = 24;
const SHORTEST_ROUND = 2200;
const LONGEST_ROUND = 7600;

/** A title on one line. When it is too long, it runs past while the pointer rests on it. */
export function MarqueeTitle({ title }: { readonly title: string }) {
  const element = useRef<HTMLSpanElement>(null);
  const [distance, setDistance] = useState(0);
  const measure = () => {
    const { current } = element;
    const width = current?.firstElementChild?.getBoundingClientRect().width ?? 0;
    setDistance(current && width > current.clientWidth + 1 ? width + GAP : 0);
  };
  const duration = Math.min(LONGEST_ROUND, Math.max(SHORTEST_ROUND, distance * MS_PER_PIXEL));
  return (
    <span
      ref={element}
      className="fade"
      title={title}
      onPointerEnter={measure}
      onPointerLeave={() => setDistance(0)}
    >
      <span
        className={distance > 0 ? style.marquee : style.title}
        style={
          {
            '--distance': `${-distance}px`,
            '--round': `${Math.round(duration)}ms`,
          } as CSSProperties
        }
      >
        {title}
        {distance > 0 && (
          <span aria-hidden style={{ marginInlineStart: GAP }}>
            {title}
          </span>
        )}
      </span>
    </span>
  );
}
