import type { Point, Rectangle } from 'electron';
import { clamp } from '../../shared/numbers';

/** The pet's window at scale 1. */
export const PET_WINDOW_WIDTH = 180;
export const PET_WINDOW_HEIGHT = 230;
const PET_WINDOW_MIN_SCALE = 1;
export const PET_WINDOW_MAX_SCALE = 2;
const PET_PANEL_WIDTH = 380;
const PET_PANEL_HEIGHT = 600;

/** Between the largest pet and the lower right corner of the screen. */
const MARGIN = { right: 28, bottom: 36 };

export const largestSize = {
  width: PET_WINDOW_WIDTH * PET_WINDOW_MAX_SCALE,
  height: PET_WINDOW_HEIGHT * PET_WINDOW_MAX_SCALE,
};

export const clampScale = (scale: number): number =>
  clamp(scale, PET_WINDOW_MIN_SCALE, PET_WINDOW_MAX_SCALE);

/** Where a new pet stands: it can grow to its full size without leaving the screen. */
export const usualPlace = (area: Rectangle): Point => ({
  x: Math.round(area.x + area.width - largestSize.width - MARGIN.right),
  y: Math.round(area.y + area.height - largestSize.height - MARGIN.bottom),
});

/** By so much a window may seem to have changed where a point is no whole number of pixels. */
const ROUNDING = 2;

/**
 * Where a window stands that was given a place: there, unless the system has moved it. At 125 % Windows
 * rounds outwards with each reading and each writing, and the pet would grow with every step.
 */
export function standingBounds(given: Rectangle, read: Rectangle): Rectangle {
  const side = (name: keyof Rectangle) =>
    Math.abs(read[name] - given[name]) > ROUNDING ? read[name] : given[name];
  return { x: side('x'), y: side('y'), width: side('width'), height: side('height') };
}

/** The pet keeps its upper left corner and grows no further than the screen goes. */
export function scaledBounds(scale: number, { x, y }: Point, area: Rectangle) {
  const room = Math.min(
    (area.x + area.width - x) / PET_WINDOW_WIDTH,
    (area.y + area.height - y) / PET_WINDOW_HEIGHT,
  );
  const applied = Math.min(clampScale(scale), clampScale(room));
  const width = Math.round(PET_WINDOW_WIDTH * applied);
  const height = Math.round(PET_WINDOW_HEIGHT * applied);
  return { scale: applied, bounds: { x, y, width, height } };
}

/** The chat grows from the pet's lower right corner, pushed back into the screen. */
export function panelBounds(pet: Rectangle, area: Rectangle): Rectangle {
  const width = Math.min(PET_PANEL_WIDTH, area.width);
  const height = Math.min(PET_PANEL_HEIGHT, area.height);
  return {
    x: clamp(pet.x + pet.width - width, area.x, area.x + area.width - width),
    y: clamp(pet.y + pet.height - height, area.y, area.y + area.height - height),
    width,
    height,
  };
}
