import { createReadStream } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { Hono } from 'hono';
import { refuse } from './refusal';

const POLICY = 'policy.json';

/**
 * New versions of the program: whatever lies in the folder, `latest.yml` first, and in `policy.json`
 * the least version that may still be used.
 */
export const updateRoutes = (folder: string) =>
  new Hono()
    .get('/api/client-update-policy', async (c) => {
      const policy = await readFile(join(folder, POLICY), 'utf8').catch(() => '{}');
      return c.json(JSON.parse(policy));
    })
    .get('/updates/:file', async (c) => {
      const file = c.req.param('file');
      const offered = await readdir(folder).catch((): string[] => []);
      if (!offered.includes(file)) throw refuse(404, '没有这个文件。');
      const path = join(folder, file);
      const { size } = await stat(path);
      const bytes = Readable.toWeb(createReadStream(path)) as ReadableStream;
      return c.body(bytes, 200, { 'Content-Length': `${size}` });
    });
