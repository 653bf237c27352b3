import { clamp } from '../../shared/numbers';

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** The window and the figure in it at scale 1. */
const WINDOW = { width: 180, height: 230 };
const FIGURE = { width: 138.24, height: 149.76 };

const HANDLE_GAP = 6;
/** Half of the handle, and a little air to the window's edge. */
const HANDLE_MARGIN = 21;
const CORNER_REACH = 42;

const clampScale = (scale: number) => clamp(scale, 1, 2);

export const scaleOfWindow = ({ width, height }: Size): number =>
  clampScale(Math.min(width / WINDOW.width, height / WINDOW.height));

/** The figure keeps the air around it that it has at scale 1. */
export const figureScale = (scale: number, { width, height }: Size): number =>
  Math.min(
    scale,
    (width - WINDOW.width + FIGURE.width) / FIGURE.width,
    (height - WINDOW.height + FIGURE.height) / FIGURE.height,
  );

const intoWindow = ({ x, y }: Point, { width, height }: Size): Point => ({
  x: clamp(x, HANDLE_MARGIN, Math.max(HANDLE_MARGIN, width - HANDLE_MARGIN)),
  y: clamp(y, HANDLE_MARGIN, Math.max(HANDLE_MARGIN, height - HANDLE_MARGIN)),
});

/** Just outside the lower right corner of the figure. */
export const handleAnchor = (scale: number, size: Size): Point =>
  intoWindow(
    {
      x: (size.width + FIGURE.width * scale) / 2 + HANDLE_GAP,
      y: (size.height + FIGURE.height * scale) / 2 + HANDLE_GAP,
    },
    size,
  );

export const isInCorner = (point: Point, anchor: Point): boolean =>
  Math.abs(point.x - anchor.x) <= CORNER_REACH && Math.abs(point.y - anchor.y) <= CORNER_REACH;

/** While the figure is scaled, its handle slides after the pointer along the diagonal. */
export const inwardOffset = (scale: number, point: Point, anchor: Point): number =>
  scale <= 1 ? 0 : clamp(-(point.x - anchor.x + point.y - anchor.y) / 2, 0, CORNER_REACH);

export const handlePlace = (anchor: Point, offset: number, size: Size): Point =>
  intoWindow({ x: anchor.x - offset, y: anchor.y - offset }, size);

/** The scale that the pointer asks for, by how far it has gone since the handle was taken. */
export const draggedScale = (scaleAtStart: number, from: Point, to: Point): number =>
  clampScale(
    scaleAtStart + Math.max((to.x - from.x) / WINDOW.width, (to.y - from.y) / WINDOW.height),
  );
