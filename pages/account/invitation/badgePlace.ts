import { isRecord } from '../../../shared/jsonValues';
import { clamp } from '../../../shared/numbers';
import { readJsonEntry, writeEntry } from '../../stores/pageStorage';

const PLACE_KEY = 'inkloom:invite-coin-position';

/** In window pixels. */
export interface BadgePlace {
  readonly left: number;
  readonly top: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

const inviteBadgeSize: Size = { width: 132, height: 36 };

/** The place nearest to the asked one at which the badge lies wholly in the window. */
export const keepInWindow = (
  { left, top }: BadgePlace,
  room: Size,
  size = inviteBadgeSize,
): BadgePlace => ({
  left: clamp(left, 0, room.width - size.width),
  top: clamp(top, 0, room.height - size.height),
});

/** Where the author has put it, if they ever have. */
export function readBadgePlace(room: Size): BadgePlace | undefined {
  const kept = readJsonEntry(PLACE_KEY);
  const { left, top } = isRecord(kept) ? kept : {};
  if (!Number.isFinite(left) || !Number.isFinite(top)) return;
  return keepInWindow({ left: Number(left), top: Number(top) }, room);
}

export const storeBadgePlace = (place: BadgePlace): void =>
  writeEntry(PLACE_KEY, JSON.stringify(place));
