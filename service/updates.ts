import { createReadStream } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { Hono } from 'hono';
import { refuse } from './refusal';

const POLICY = 'policy.json';

const holds = async (folder: string, name: string): Promise<boolean> =>
  (await readdir(folder).catch((): string[] => [])).includes(name);

/**
 * New versions of the program: whatever lies in the folder of a kind of machine, such as `win32-x64`,
 * and in `policy.json` the least version that may still be used.
 */
export const updateRoutes = (folder: string) =>
  new Hono()
    .get('/api/client-update-policy', async (c) => {
      const policy = await readFile(join(folder, POLICY), 'utf8').catch(() => '{}');
      return c.json(JSON.parse(policy));
    })
    .get('/updates/:machine/:file', async (c) => {
      const { machine, file } = c.req.param();
      const path = join(folder, machine, file);
      const isOffered =
        (await holds(folder, machine)) && (await holds(join(folder, machine), file));
      if (!isOffered) throw refuse(404, '没有这个文件。');
      const { size } = await stat(path);
      const bytes = Readable.toWeb(createReadStream(path)) as ReadableStream;
      return c.body(bytes, 200, { 'Content-Length': `${size}` });
    });
