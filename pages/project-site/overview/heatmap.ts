import {
  beijingDateFromDayNumber,
  beijingDateOf,
  beijingDayNumber,
} from '../../../shared/calendar';
import type { HeatmapDay } from '../../../shared/records/facts';
import { formatCount } from '../pieces/texts';

const MIN_WEEKS = 9;
const MAX_WEEKS = 30;
const CELL_SIZE = 14;
const CELL_GAP = 4;
const PAGE_WEEKS = 4;

export interface HeatmapCell {
  readonly date: string;
  readonly runs: number;
  /** From 0 for a day without a conversation to 4. */
  readonly level: number;
}

/** One week, from Sunday to Saturday. Days to come have no cell. */
export interface HeatmapColumn {
  readonly firstDate: string;
  readonly cells: readonly (HeatmapCell | undefined)[];
  /** The month that begins in this week. */
  readonly month?: string;
}

export interface HeatmapModel {
  readonly columns: readonly HeatmapColumn[];
  readonly dayCount: number;
  readonly runDays: number;
  readonly canGoOlder: boolean;
  readonly canGoNewer: boolean;
}

/** As many weeks as fit into a width in pixels. */
export function heatmapWeeksFor(width: number): number {
  if (!(width > 0)) return MIN_WEEKS;
  const fitting = Math.floor((width + CELL_GAP) / (CELL_SIZE + CELL_GAP));
  return Math.min(MAX_WEEKS, Math.max(MIN_WEEKS, fitting));
}

/** 1970-01-01 was a Thursday. */
const sundayBefore = (day: number) => day - ((day + 4) % 7);

export const heatLevel = (runs: number): number => (runs >= 5 ? 4 : Math.min(runs, 3));

const monthAndDay = (date: string) => date.split('-').slice(1).map(Number);

/** The hover text of a day. */
export const heatCellTitle = ({ date, runs }: HeatmapCell): string =>
  `${date.slice(5)}\u3000${runs > 0 ? `${formatCount(runs)} 轮对话` : '没有对话记录'}`;

export function heatCellLabel({ date, runs }: HeatmapCell): string {
  const [month, day] = monthAndDay(date);
  return `${month} 月 ${day} 日，${runs} 轮对话`;
}

/** The conversations of each day, by its number. One day may be listed twice. */
function runsByDay(days: readonly HeatmapDay[]): ReadonlyMap<number, number> {
  const runs = new Map<number, number>();
  for (const day of days) {
    const number = beijingDayNumber(day.date);
    if (Number.isNaN(number)) continue;
    const given = Number.isFinite(day.runs) ? Math.trunc(day.runs) : 0;
    runs.set(number, Math.max(given, runs.get(number) ?? 0));
  }
  return runs;
}

/** The weeks that end with today, or some pages of weeks earlier, as far back as the days reach. */
export function buildHeatmapModel(
  days: readonly HeatmapDay[],
  {
    today = beijingDateOf(new Date()),
    weeks = MIN_WEEKS,
    page = 0,
  }: { readonly today?: string; readonly weeks?: number; readonly page?: number } = {},
): HeatmapModel {
  const runs = runsByDay(days);
  const now = beijingDayNumber(today);
  const earliest = Math.min(now, ...runs.keys());
  const newest = sundayBefore(now) - 7 * (weeks - 1);
  const oldest = Math.min(newest, sundayBefore(earliest));
  const first = Math.max(oldest, newest - 7 * PAGE_WEEKS * page);

  const columns = Array.from({ length: weeks }, (_, week): HeatmapColumn => {
    const sunday = first + 7 * week;
    const cells = Array.from({ length: 7 }, (_cell, weekday) => {
      const day = sunday + weekday;
      if (day > now) return undefined;
      const count = runs.get(day) ?? 0;
      return { date: beijingDateFromDayNumber(day), runs: count, level: heatLevel(count) };
    });
    const monthStart = cells.find((cell) => cell?.date.endsWith('-01'));
    return {
      firstDate: beijingDateFromDayNumber(sunday),
      cells,
      month: monthStart && `${monthAndDay(monthStart.date)[0]} 月`,
    };
  });
  const shown = columns.flatMap(({ cells }) => cells).filter((cell) => cell !== undefined);
  return {
    columns,
    dayCount: shown.length,
    runDays: shown.filter((cell) => cell.runs > 0).length,
    canGoOlder: first > oldest,
    canGoNewer: page > 0,
  };
}
