import { createReadStream, statSync } from 'node:fs';
import { createServer } from 'node:http';
import { extname, join, normalize } from 'node:path';

/** @type {Record<string, string>} */
const TYPES = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/**
 * Serves the built pages on a free port of this machine.
 * @param {string} folder
 * @returns {Promise<import('node:http').Server>}
 */
export const servePages = (folder) =>
  new Promise((done) => {
    const server = createServer((request, response) => {
      const { pathname } = new URL(request.url ?? '/', 'http://127.0.0.1');
      // Normalised from the root, a path has no way out of the folder.
      const path = join(
        folder,
        normalize(decodeURIComponent(pathname === '/' ? '/index.html' : pathname)),
      );
      const file = statSync(path, { throwIfNoEntry: false });
      if (!file?.isFile()) {
        response.writeHead(404).end();
        return;
      }
      response.writeHead(200, {
        'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream',
        'Content-Length': file.size,
        // Built files carry their content's mark in their name.
        'Cache-Control': pathname.startsWith('/assets/')
          ? 'max-age=31536000, immutable'
          : 'no-cache',
      });
      createReadStream(path).pipe(response);
    });
    server.listen(0, '127.0.0.1', () => done(server));
  });
