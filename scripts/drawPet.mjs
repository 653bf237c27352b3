import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

// Draws the pet's sprite sheet anew after a change of pet.svg: one row for each mood, one cell of
// 192 by 208 for each frame.
const from = fileURLToPath(new URL('pet.svg', import.meta.url));
const to = fileURLToPath(new URL('../public/pets/default/spritesheet.webp', import.meta.url));
const { width, height, size } = await sharp(from).webp({ lossless: true }).toFile(to);
console.log(`${to}: ${width} × ${height}, ${Math.round(size / 1024)} KB`);
