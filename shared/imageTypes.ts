import { extname } from 'node:path';

/** What a message can carry to the agent. */
const ATTACHED: Readonly<Record<string, string>> = {
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
};

/** The usual extension for each type that a message can carry. */
export const IMAGE_EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/gif': '.gif',
  'image/webp': '.webp',
};

/** What a page can show. */
const SHOWN: Readonly<Record<string, string>> = {
  ...ATTACHED,
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.svg': 'image/svg+xml',
};

/** For a picture that a page is to show. */
export const imageMimeType = (path: string): string | undefined =>
  SHOWN[extname(path).toLowerCase()];

/** For a picture that goes to the agent with a message. */
export const imageMimeTypeFromPath = (path: string): string | undefined =>
  ATTACHED[extname(path).toLowerCase()];
