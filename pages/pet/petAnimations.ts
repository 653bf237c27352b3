import type { PetAnimation } from '../../shared/records/pet';

/** One row of the sprite sheet. */
interface Animation {
  readonly row: number;
  readonly frames: number;
  readonly framesPerSecond: number;
}

const PET_ANIMATIONS: Readonly<Record<PetAnimation, Animation>> = {
  idle: { row: 0, frames: 6, framesPerSecond: 1 },
  'running-right': { row: 1, frames: 8, framesPerSecond: 8 },
  'running-left': { row: 2, frames: 8, framesPerSecond: 8 },
  waving: { row: 3, frames: 4, framesPerSecond: 4 },
  jumping: { row: 4, frames: 5, framesPerSecond: 4 },
  failed: { row: 5, frames: 8, framesPerSecond: 5 },
  waiting: { row: 6, frames: 6, framesPerSecond: 5 },
  running: { row: 7, frames: 6, framesPerSecond: 4 },
  review: { row: 8, frames: 6, framesPerSecond: 3 },
};

/** The state comes from another window, which may know moods that this page does not. */
export const animationOf = (name: PetAnimation): Animation =>
  PET_ANIMATIONS[name] ?? PET_ANIMATIONS.idle;
