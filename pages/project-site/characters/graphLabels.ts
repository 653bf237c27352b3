import { type Box, middleOf } from '../../../shared/characterGraph';

interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Label {
  readonly text: string;
  readonly box: Box;
  readonly isUpright: boolean;
  readonly isIdea: boolean;
}

/** A relation between two groups of people. */
interface Tie {
  readonly from: Box;
  readonly to: Box;
  readonly label?: string;
}

/** What a character takes where the panel is as wide as it comes; in a wider one type is smaller. */
const CHARACTER = 21;
const LONGEST = 12;
/** As much of a long name as still says something. */
const SHORTEST = 3;
const ROOM_AROUND = 0.5;
const STEP = 6;

/** Letters, digits and dots take about half as much as a Chinese character. */
const widthOf = (text: string): number =>
  [...text].reduce((sum, character) => sum + (character < '\u2e80' ? 0.55 : 1), 0);

/** The text, or as much of it as has room for so many characters. */
export function cutTo(text: string, characters: number): string {
  if (widthOf(text) <= characters) return text;
  const shown = [...text];
  while (shown.length > 1 && widthOf(shown.join('')) > characters - 1) shown.pop();
  return `${shown.join('').trimEnd()}…`;
}

const around = ({ x, y }: Point, w: number, h: number): Box => ({
  x: Math.round(x - w / 2),
  y: Math.round(y - h / 2),
  w,
  h,
});

const isOver = (a: Box, b: Box): boolean =>
  a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;

/** Points of the line between two boxes, the middle first. */
function* pointsBetween(from: Box, to: Box): Generator<Point> {
  const [start, end] = [middleOf(from), middleOf(to)];
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  const steps = Math.hypot(dx, dy) / STEP / 2;
  for (let step = 0; step <= steps; step++) {
    for (const share of step ? [0.5 + step / steps / 2, 0.5 - step / steps / 2] : [0.5]) {
      yield { x: start.x + dx * share, y: start.y + dy * share };
    }
  }
}

/** The first place on a line where so many characters hide nothing, upright if need be. */
function findPlace({ from, to }: Tie, characters: number, taken: readonly Box[]) {
  const length = characters * CHARACTER;
  for (const point of pointsBetween(from, to)) {
    const shapes = [
      { box: around(point, length, CHARACTER), isUpright: false },
      { box: around(point, CHARACTER, length), isUpright: true },
    ];
    const free = shapes.find(({ box }) => !taken.some((other) => isOver(box, other)));
    if (free) return free;
  }
  return undefined;
}

/**
 * Names the lines between boxes, each once, and never over people or other names. A line that has no
 * room for a name goes without: whoever is opened tells of it.
 */
export function placeTies(ties: readonly Tie[], boxes: readonly Box[]): readonly Label[] {
  const lines = new Map<string, Tie & { readonly words: Set<string> }>();
  for (const tie of ties) {
    const line = [tie.from, tie.to].map((box) => boxes.indexOf(box)).sort();
    const words = lines.get(line.join())?.words ?? new Set();
    if (tie.label) lines.set(line.join(), { ...tie, words: words.add(tie.label) });
  }
  const names = [...lines.values()].map((line) => ({ line, text: [...line.words].join(' · ') }));
  const places = new Map<Tie, Omit<Label, 'isIdea'>>();
  // Everyone gets a little room first, and then what is left.
  for (const most of [SHORTEST, LONGEST]) {
    for (const { line, text } of names) {
      const others = [...places].flatMap(([other, { box }]) => (other === line ? [] : [box]));
      for (let length = Math.min(most, widthOf(text)); ; length--) {
        const place = findPlace(line, length + ROOM_AROUND, [...boxes, ...others]);
        if (place) places.set(line, { text: cutTo(text, length), ...place });
        if (place || length <= SHORTEST + 1) break;
      }
    }
  }
  return [...places.values()].map((place) => ({ isIdea: false, ...place }));
}
