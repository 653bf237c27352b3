import { createReadStream, statSync } from 'node:fs';
import { createServer } from 'node:http';
import { join, normalize } from 'node:path';
import { pipeline } from 'node:stream';
import { contentTypeOf } from '../host/releases/contentTypes.mjs';

/**
 * No other site may show the pages inside itself, nor share a process with them: the browser runs all
 * ports of this machine together, and then nobody can tell who has opened a window.
 */
export const APART = { 'X-Frame-Options': 'DENY', 'Origin-Agent-Cluster': '?1' };

/**
 * The file that an address names, if there is one. A document in the page may ask for anything.
 * @param {string} folder
 * @param {string} address
 */
function findFile(folder, address) {
  try {
    const { pathname } = new URL(address, 'http://127.0.0.1');
    // Normalised from the root, a path has no way out of the folder.
    const inside = normalize(decodeURIComponent(pathname === '/' ? '/index.html' : pathname));
    const path = join(folder, inside);
    const file = statSync(path);
    return file.isFile() ? { path, pathname, size: file.size } : undefined;
  } catch {
    return undefined;
  }
}

/** Where the windows look for their pages; the browser is told which port stands behind it. */
export const PAGES_HOST = '127.0.0.1:5178';

/**
 * Serves the built pages on a free port of this machine.
 * @param {string} folder
 * @returns {Promise<import('node:http').Server>}
 */
export const servePages = (folder) =>
  new Promise((done) => {
    const server = createServer((request, response) => {
      // Whoever finds the port by themselves, such as a site in the browser tab, gets no workbench.
      const isWindow = request.headers.host === PAGES_HOST;
      const file = isWindow && findFile(folder, request.url ?? '/');
      if (!file) {
        response.writeHead(404).end();
        return;
      }
      response.writeHead(200, {
        ...APART,
        'Content-Type': contentTypeOf(file.path),
        'Content-Length': file.size,
        // Built files carry their content's mark in their name.
        'Cache-Control': file.pathname.startsWith('/assets/')
          ? 'max-age=31536000, immutable'
          : 'no-cache',
      });
      pipeline(createReadStream(file.path), response, () => {});
    });
    server.listen(0, '127.0.0.1', () => done(server));
  });
