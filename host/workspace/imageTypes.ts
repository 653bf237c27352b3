import { extname } from 'node:path';

/** What a message can carry to the agent. */
const ATTACHED: Readonly<Record<string, string>> = {
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
};

/** What a page can show. */
const SHOWN: Readonly<Record<string, string>> = {
  ...ATTACHED,
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.svg': 'image/svg+xml',
};

export const MAX_IMAGE_BYTES = 25 * 1024 * 1024;

export const imageMimeType = (path: string): string | undefined =>
  SHOWN[extname(path).toLowerCase()];

export const imageMimeTypeFromPath = (path: string): string | undefined =>
  ATTACHED[extname(path).toLowerCase()];
