import { clamp } from '../../shared/numbers';
import { RIGHT_PANEL_WIDTH, SIDEBAR_WIDTH } from '../stores/columnLimits';

/** Kept free for the conversation, in pixels. */
const CONVERSATION = 430;
/** Beside less than this nobody reads it. */
const LEAST_CONVERSATION = 240;
/** Where there is no window to measure, as narrow as all three columns can stand. */
export const LEAST_WINDOW_WIDTH = SIDEBAR_WIDTH.min + CONVERSATION + RIGHT_PANEL_WIDTH.min;

export interface ColumnState {
  readonly windowWidth: number;
  /** As the author has set them; a narrow window shows less. */
  readonly sidebarWidth: number;
  readonly panelWidth: number;
  readonly isSidebarCollapsed: boolean;
  readonly isPanelCollapsed: boolean;
  readonly isPreviewMaximized: boolean;
}

export interface Columns {
  readonly sidebar: number;
  readonly panel: number;
}

const sidebarOf = (state: ColumnState) => (state.isSidebarCollapsed ? 0 : state.sidebarWidth);

/** An enlarged window shows the conversation or the panel. */
export const hasRoomForBoth = (state: ColumnState): boolean =>
  state.windowWidth - sidebarOf(state) >= LEAST_CONVERSATION + RIGHT_PANEL_WIDTH.min;

/** Whether the panel stands in the conversation's place as well. */
export const isPanelAlone = (state: ColumnState): boolean =>
  !state.isPanelCollapsed && (state.isPreviewMaximized || !hasRoomForBoth(state));

export function columnsFor(state: ColumnState): Columns {
  const sidebar = sidebarOf(state);
  const content = Math.max(0, state.windowWidth - sidebar);
  const reserve = clamp(content - RIGHT_PANEL_WIDTH.min, 0, CONVERSATION);
  if (state.isPanelCollapsed) return { sidebar, panel: 0 };
  if (isPanelAlone(state)) return { sidebar, panel: content };
  return { sidebar, panel: Math.min(state.panelWidth, Math.max(0, content - reserve)) };
}

const within = (width: number, { min, max }: typeof SIDEBAR_WIDTH, limit: number): number =>
  clamp(width, min, Math.max(min, Math.min(max, limit)));

/**
 * The stored width of a column after its handle was dragged by some pixels to the right. The panel
 * gives way to the sidebar, down to its least width.
 */
export function draggedWidth(column: keyof Columns, start: ColumnState, distance: number): number {
  const { windowWidth, isPanelCollapsed } = start;
  const { sidebar, panel } = columnsFor(start);
  if (column === 'sidebar') {
    const others = CONVERSATION + (isPanelCollapsed ? 0 : RIGHT_PANEL_WIDTH.min);
    return within(sidebar + distance, SIDEBAR_WIDTH, windowWidth - others);
  }
  return within(panel - distance, RIGHT_PANEL_WIDTH, windowWidth - CONVERSATION - sidebar);
}
