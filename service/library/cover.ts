import type { ShelvedBook } from './books';

const WIDTH = 300;
const HEIGHT = 400;
const COLUMN = 7;

type Colours = readonly [ground: string, shape: string, light: string, ink: string];

const range = (count: number) => Array.from({ length: count }, (_, index) => index);

const hills = ([, shape, light]: Colours, at: number) =>
  `<circle cx="${60 + at * 9}" cy="96" r="22" fill="${light}"/>
   <path fill="${shape}" d="M0 ${270 - at * 3}l70-90 46 52 60-84 124 130v130H0z"/>
   <path fill="${light}" d="M0 330c60-26 130-10 180-24s90-8 120 0v94H0z"/>`;

const house = ([, shape, light]: Colours, at: number) =>
  `<path fill="${shape}" d="M60 400V${250 - at * 4}h180V400zM34 ${252 - at * 4}l116-54 116 54z"/>
   ${range(3)
     .map((index) => `<path fill="${light}" d="M${92 + index * 44} 300h24v34h-24z"/>`)
     .join('')}`;

const waves = ([, shape]: Colours, at: number) =>
  range(7)
    .map(
      (index) =>
        `<path fill="none" stroke="${shape}" stroke-width="${index + 2}" d="M0 ${210 + at * 4 + index * 27}c50-30 100 26 150 0s100-26 150 0"/>`,
    )
    .join('');

const sun = ([, shape, light]: Colours, at: number) =>
  `<circle cx="${110 + at * 6}" cy="250" r="88" fill="${light}"/>
   <path stroke="${shape}" stroke-width="7" d="M${70 + at * 6} 110v270M${48 + at * 6} 318h44"/>`;

const lanterns = ([, shape, light]: Colours, at: number) =>
  range(5)
    .map((index) => {
      const [x, y] = [40 + index * 52, 200 + ((index * 67 + at * 31) % 140)];
      return `<path stroke="${shape}" stroke-width="2" d="M${x} 0v${y}"/><ellipse cx="${x}" cy="${y}" rx="23" ry="26" fill="${light}"/>`;
    })
    .join('');

/** Each kind of story has its colours and its picture. */
const looks: Readonly<Record<string, readonly [typeof hills, Colours]>> = {
  悬疑: [hills, ['#5b6b78', '#8e9ba3', '#e3e6e4', '#f4ede2']],
  志怪: [house, ['#2b2f3d', '#171a24', '#e0a455', '#f4ede2']],
  种田: [hills, ['#d8b384', '#a9824f', '#f3e3c4', '#3a2a1e']],
  古言: [house, ['#516457', '#33423a', '#e6d5ad', '#f4ede2']],
  现言: [waves, ['#7d8a8f', '#b7c2c5', '#e9ebe8', '#f7f3ec']],
  年代: [lanterns, ['#8c3b33', '#d9a07c', '#e2b06a', '#f4ede2']],
  科幻: [sun, ['#23303f', '#8fa3b5', '#cdd0cb', '#f4ede2']],
  武侠: [sun, ['#e8e2d6', '#2d2a28', '#b9473a', '#2d2a28']],
  现实: [waves, ['#dfe3dc', '#3f6a74', '#ffffff', '#27474f']],
};

/** A drawn cover with the title from top to bottom, in columns from the right. */
export function coverOf({ id, title, category }: ShelvedBook): string | undefined {
  const look = looks[category];
  if (!look) return undefined;
  const [draw, colours] = look;
  const letters = [...title.replace(/[，。]/g, '')];
  const size = letters.length > 2 * COLUMN ? 25 : 32;
  const text = letters.map((letter, index) => {
    const [column, row] = [Math.floor(index / COLUMN), index % COLUMN];
    return `<text x="${262 - column * size * 1.3}" y="${52 + row * size * 1.16}">${letter}</text>`;
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDTH} ${HEIGHT}">
<path fill="${colours[0]}" d="M0 0h${WIDTH}v${HEIGHT}H0z"/>${draw(colours, Number(id) % 10)}
<g font-family="Noto Serif SC, Songti SC, Noto Serif CJK SC, serif" font-weight="600" font-size="${size}" fill="${colours[3]}" text-anchor="middle">${text.join('')}</g></svg>`;
}
