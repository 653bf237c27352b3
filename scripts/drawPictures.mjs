// Draws the pictures of the program anew after a change of their SVG: `node scripts/drawPictures.mjs`.
import { join } from 'node:path';
import sharp from 'sharp';

/** @param {string} name */
const source = (name) => join(import.meta.dirname, name);
/** @param {string} name */
const place = (name) => join(import.meta.dirname, '../public', name);

// One row for each mood of the pet, one cell of 192 by 208 for each frame.
await sharp(source('pet.svg'))
  .webp({ lossless: true })
  .toFile(place('pets/default/spritesheet.webp'));

// The avatars that an author can choose: three rows of six.
const SIZE = 192;
for (let index = 0; index < 18; index++) {
  const name = `brillet-${`${index + 1}`.padStart(2, '0')}.png`;
  await sharp(source('avatars.svg'))
    .extract({
      left: (index % 6) * SIZE,
      top: Math.floor(index / 6) * SIZE,
      width: SIZE,
      height: SIZE,
    })
    .png({ palette: true })
    .toFile(place(`avatars/preset/${name}`));
}
