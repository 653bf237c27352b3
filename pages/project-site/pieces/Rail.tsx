import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import { clamp } from '../../../shared/numbers';
import { classes } from '../../kit/classes';
import { useOneStop } from '../../kit/oneStop';
import { useVisibleRows } from '../../kit/useVisibleRows';
import style from './Rail.module.css';

/** What the mark of the focus takes around a row. */
const FOCUS_RING = 4;

/**
 * The chapters or episodes of a desk below each other, one of them open. Of thousands only those in
 * sight are drawn, so all rows are of one height.
 */
export function Rail<Row>({
  title,
  note,
  rows,
  active,
  rowHeight,
  rowStyle,
  keyOf,
  draw,
  onChoose,
}: {
  readonly title: string;
  /** How many there are; without any, why. */
  readonly note: string;
  readonly rows: readonly Row[];
  readonly active: Row | undefined;
  /** As the style has it. */
  readonly rowHeight: number;
  readonly rowStyle: string | undefined;
  readonly keyOf: (row: Row) => string;
  readonly draw: (row: Row) => { readonly hint?: string; readonly content: ReactNode };
  readonly onChoose: (row: Row) => void;
}) {
  const list = useRef<HTMLDivElement>(null);
  const activeIndex = active ? rows.indexOf(active) : -1;
  const activeKey = active && keyOf(active);

  const shownKey = useRef<string>(undefined);
  useLayoutEffect(() => {
    const element = list.current;
    if (!element || activeIndex < 0 || shownKey.current === activeKey) return;
    shownKey.current = activeKey;
    const top = activeIndex * rowHeight;
    const isInSight =
      top >= element.scrollTop && top + rowHeight <= element.scrollTop + element.clientHeight;
    if (!isInSight) element.scrollTop = top - (element.clientHeight - rowHeight) / 2;
  }, [activeKey, activeIndex, rowHeight]);
  const { from, to, above, below } = useVisibleRows(list, rows.length, rowHeight);

  /** The row that the keyboard goes to, until it is drawn. */
  const wanted = useRef<number>(undefined);
  const drawnRows = () => [...(list.current?.querySelectorAll<HTMLElement>('.rail-row') ?? [])];
  const focusWanted = () => {
    const row = wanted.current === undefined ? undefined : drawnRows()[wanted.current - from];
    if (!row) return;
    wanted.current = undefined;
    row.focus({ preventScroll: true });
  };
  useLayoutEffect(focusWanted);

  const moveByKey = (event: KeyboardEvent<HTMLElement>) => {
    const { currentTarget: element, target, key } = event;
    const page = Math.max(1, Math.floor(element.clientHeight / rowHeight) - 1);
    const steps: Readonly<Record<string, number>> = {
      ArrowDown: 1,
      ArrowUp: -1,
      PageDown: page,
      PageUp: -page,
      Home: -rows.length,
      End: rows.length,
    };
    const step = steps[key];
    const focused = target instanceof HTMLElement ? drawnRows().indexOf(target) : -1;
    if (step === undefined || focused < 0) return;
    event.preventDefault();
    const next = (wanted.current ?? from + focused) + step;
    wanted.current = clamp(next, 0, rows.length - 1);
    const top = wanted.current * rowHeight - FOCUS_RING;
    const lowest = top + rowHeight + 2 * FOCUS_RING - element.clientHeight;
    element.scrollTop = Math.min(top, Math.max(lowest, element.scrollTop));
    focusWanted();
  };
  const { leaveBackwards, ...stop } = useOneStop(
    (element) =>
      element.querySelector<HTMLElement>('[aria-current]') ?? element.querySelector('.rail-row'),
  );
  return (
    <nav className="rail" aria-label={title}>
      <header className="rail-head">
        <h2>{title}</h2>
        {rows.length > 0 && note}
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its rows are buttons. */}
      <div
        ref={list}
        className="rail-rows"
        {...stop}
        onKeyDown={(event) => {
          leaveBackwards(event);
          moveByKey(event);
        }}
      >
        {rows.length === 0 && <p className={style.none}>{note}</p>}
        <div style={{ height: above }} />
        {rows.slice(from, to).map((row) => {
          const { hint, content } = draw(row);
          return (
            <button
              key={keyOf(row)}
              type="button"
              tabIndex={-1}
              className={classes('rail-row', rowStyle)}
              title={hint}
              aria-current={row === active || undefined}
              onClick={() => onChoose(row)}
            >
              {content}
            </button>
          );
        })}
        <div style={{ height: below }} />
      </div>
    </nav>
  );
}
