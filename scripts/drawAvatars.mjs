// Draws the avatars that an author can choose: `node scripts/drawAvatars.mjs`.
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';

const folder = join(import.meta.dirname, '../public/avatars/preset');
const SIZE = 192;

const DROP =
  'M86 12c8 32 64 32 96 66 30 33 30 80 2 110-32 34-94 34-126 2-32-34-32-82-8-114 17-22 40-34 36-64z';
const WAVE = 'M0 150c30 0 48 18 76 12s44-22 76-10 46 4 72-8v80H0z';

/** @typedef {{ ground: string, light: string, deep: string, ink: string }} Colours */

const BLUE = { ground: '#dfeaf6', light: '#7eaae0', deep: '#5c8aca', ink: '#355f9a' };
const GREEN = { ground: '#e3eedd', light: '#93bf86', deep: '#72a266', ink: '#3f6b3a' };
const PLUM = { ground: '#ebe4f3', light: '#a791cf', deep: '#8871b6', ink: '#56427f' };
const ROSE = { ground: '#f7e4e4', light: '#e3a0a4', deep: '#cd7f86', ink: '#8f454e' };
const SAND = { ground: '#f5ead8', light: '#dcb277', deep: '#c4965a', ink: '#7f5a2c' };
const TEAL = { ground: '#dceeec', light: '#7cbcb6', deep: '#5a9f99', ink: '#2f6965' };

/** @param {Colours} colours */
const openEyes = ({ ink }) => `
  <ellipse cx="125" cy="104" rx="16" ry="20" fill="#fff"/><ellipse cx="175" cy="101" rx="14" ry="19" fill="#fff"/>
  <ellipse cx="127" cy="105" rx="13" ry="17" fill="${ink}"/><ellipse cx="176" cy="102" rx="12" ry="16" fill="${ink}"/>
  <circle cx="132" cy="98" r="4.5" fill="#fff"/><circle cx="180" cy="95" r="4" fill="#fff"/>`;

/** @param {Colours} colours */
const closedEyes = ({ ink }) =>
  `<path d="M110 104q14 12 29 0M162 101q13 11 26 0" fill="none" stroke="${ink}" stroke-width="5" stroke-linecap="round"/>`;

/** @param {number} x @param {number} y @param {string} fill @param {string} knot */
const bow = (x, y, fill, knot) => `<g transform="translate(${x} ${y}) rotate(-12)">
  <path d="M0 0C-14-26-44-26-42 0s28 26 42 0C14-26 44-26 42 0s-28 26-42 0z" fill="${fill}"/><circle r="10" fill="${knot}"/></g>`;

/** @param {string} jewel */
const crown = (jewel) => `<g transform="rotate(-4 112 50)">
  <path d="M58 66 50 8l30 24L112-8l32 40 30-24-8 58z" fill="#eebf4d"/><path d="M57 56h110l-1 14H58z" fill="#d59e2d"/>
  <circle cx="112" cy="40" r="8" fill="${jewel}"/><circle cx="80" cy="46" r="5" fill="#fff6dc"/><circle cx="144" cy="46" r="5" fill="#fff6dc"/></g>`;

/** @param {number} turn @param {string} fill */
const leaf = (turn, fill) =>
  `<path transform="rotate(${turn} 86 14)" d="M86 14c4-28 28-40 52-34-4 26-24 40-52 34z" fill="${fill}"/>`;

/** @param {number} x @param {number} y @param {string} fill */
const note = (x, y, fill) =>
  `<g transform="translate(${x} ${y})" fill="${fill}"><ellipse cx="0" cy="30" rx="10" ry="8"/><path d="M5-6h5v36H5z"/><path d="M5-6c8 8 20 6 20 20-4-6-12-6-20-6z"/></g>`;

const petals = [0, 72, 144, 216, 288]
  .map((turn) => `<circle transform="rotate(${turn})" cy="-15" r="12" fill="#fff"/>`)
  .join('');

/** What each label names, on a drop of its own colour. */
const avatars = [
  { colours: BLUE },
  { colours: GREEN, add: leaf(-10, '#5f9a4f') + leaf(-108, '#79b267') },
  {
    colours: PLUM,
    add: `<path d="M52 66 96-34c4-8 12-8 16 0l60 96z" fill="#4b3a78"/><ellipse cx="112" cy="66" rx="84" ry="13" fill="#5d4a90"/>
      <path d="m104 12 5 10 11 1-8 8 2 11-10-5-10 5 2-11-8-8 11-1z" fill="#f2cf63"/><circle cx="134" cy="42" r="4" fill="#f2cf63"/>`,
  },
  {
    colours: TEAL,
    add: `<g fill="#ffffff40" stroke="#4a3a2c" stroke-width="6"><circle cx="122" cy="104" r="26"/><circle cx="180" cy="101" r="24"/></g>
      <path d="M148 101q4-5 8 0M96 102 40 92" fill="none" stroke="#4a3a2c" stroke-width="6" stroke-linecap="round"/>`,
  },
  { colours: BLUE, add: crown('#d9573f') },
  {
    colours: SAND,
    add: `<path d="M34 122C20 20 170-10 206 96" fill="none" stroke="#3d3a44" stroke-width="11"/><rect x="20" y="96" width="30" height="52" rx="14" fill="#d9573f"/>
      <rect x="192" y="84" width="24" height="48" rx="12" fill="#d9573f"/>${note(0, 14, '#7f5a2c')}`,
  },
  {
    colours: BLUE,
    add: `<path d="M48 70C48-6 176-6 178 70z" fill="#cf4a3c"/><rect x="40" y="56" width="146" height="24" rx="12" fill="#e9705f"/>
      <path d="M80 58v20M106 58v20M132 58v20M156 58v20" stroke="#cf4a3c" stroke-width="4"/><circle cx="112" cy="4" r="17" fill="#fbeee9"/>`,
  },
  { colours: ROSE, add: bow(84, 44, '#c94f66', '#a83a50') },
  {
    colours: TEAL,
    add: `<path d="M44 76C54 10 160 6 182 72z" fill="#b93f37"/><path d="M46 74 14 60l8 34z" fill="#b93f37"/><g fill="#fff"><circle cx="84" cy="48" r="6"/><circle cx="118" cy="34" r="6"/><circle cx="148" cy="54" r="6"/></g>
      <path d="M44 84 196 98" stroke="#2b2826" stroke-width="5"/><ellipse cx="125" cy="104" rx="22" ry="24" fill="#2b2826"/>`,
  },
  {
    colours: SAND,
    add: `<path d="M86 18c-2-16 2-26 8-36" fill="none" stroke="#5f9a4f" stroke-width="7" stroke-linecap="round"/>
      <path d="M94-18c4-20 26-26 42-16-8 18-24 24-42 16zM94-18c-8-16-28-16-38-4 8 14 24 14 38 4z" fill="#79b267"/>`,
  },
  {
    colours: GREEN,
    add: `<g transform="translate(72 44) scale(1.25)">${petals}<circle r="9" fill="#eebf4d"/></g>`,
  },
  {
    colours: SAND,
    add: `<path d="M60 62C60-10 166-10 168 62z" fill="#a98a55"/><ellipse cx="114" cy="64" rx="92" ry="15" fill="#bf9f67"/><path d="M60 46h108v12H60z" fill="#6d5330"/>`,
  },
  {
    colours: PLUM,
    add: `<path d="M66-30h92l-6 92H72z" fill="#33303a"/><path d="M70 34h84l-2 18H72z" fill="#cf4a3c"/><ellipse cx="112" cy="64" rx="80" ry="13" fill="#33303a"/>`,
  },
  {
    colours: ROSE,
    add: `<g transform="translate(72 142) rotate(-28)"><rect x="-32" y="-12" width="64" height="24" rx="12" fill="#f3d3a6"/><rect x="-12" y="-12" width="24" height="24" fill="#e5b87d"/>
      <g fill="#b98848"><circle cx="-5" cy="-4" r="2"/><circle cx="5" cy="-4" r="2"/><circle cx="-5" cy="5" r="2"/><circle cx="5" cy="5" r="2"/></g></g>`,
  },
  {
    colours: BLUE,
    eyes: closedEyes,
    add: `<ellipse cx="152" cy="142" rx="15" ry="18" fill="#8c3b3b"/><ellipse cx="152" cy="152" rx="9" ry="6" fill="#e58b86"/>${note(8, 30, '#355f9a')}${note(196, 22, '#355f9a')}`,
  },
  { colours: TEAL, add: bow(84, 44, '#f0c04c', '#d59e2d') },
  {
    colours: PLUM,
    eyes: closedEyes,
    add: `<path d="M46 70C60-20 150-30 206 30c4 10-4 14-10 10-20-12-34-4-20 32z" fill="#6f8fcb"/><rect x="40" y="58" width="146" height="20" rx="10" fill="#f4efe4"/><circle cx="204" cy="40" r="15" fill="#f4efe4"/>`,
  },
  {
    colours: ROSE,
    add: `${crown('#4f7fc4')}<path d="M150 136c-14-12-34-6-40 8 14 4 30 4 40-4 10 8 26 8 40 4-6-14-26-20-40-8z" fill="#6b4630"/>`,
  },
];

/** @param {{ colours: Colours, eyes?: typeof openEyes, add?: string }} avatar */
const drawing = ({ colours, eyes = openEyes, add = '' }) => `
  <svg xmlns="http://www.w3.org/2000/svg" viewBox="-42 -58 308 308" width="${SIZE}" height="${SIZE}">
    <defs><clipPath id="drop"><path d="${DROP}"/></clipPath></defs>
    <path fill="${colours.ground}" d="M-42-58h308v308H-42z"/>
    <g clip-path="url(#drop)"><path fill="${colours.light}" d="M0 0h224v224H0z"/><path fill="${colours.deep}" d="${WAVE}"/></g>
    ${eyes(colours)}${add}
  </svg>`;

await mkdir(folder, { recursive: true });
for (const [index, avatar] of avatars.entries()) {
  const name = `brillet-${String(index + 1).padStart(2, '0')}.png`;
  await sharp(Buffer.from(drawing(avatar)))
    .png({ palette: true })
    .toFile(join(folder, name));
}
