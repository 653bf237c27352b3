import { createWriteStream } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { type UnpackRules, unpackZip } from './unpackZip';

let folder: string;
let count = 0;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-zip-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

interface Packed {
  readonly path: string;
  readonly text?: string;
  readonly mode?: number;
}

/** An archive, with its bytes changed where the archiver would not write what a stranger does. */
async function pack(entries: readonly Packed[], tamper = (bytes: Buffer) => bytes) {
  const zip = new ZipFile();
  for (const { path, text = '', mode = 0o100644 } of entries) {
    zip.addBuffer(Buffer.from(text), path, { mode, compress: text.length > 100 });
  }
  zip.end();
  const parts: Buffer[] = [];
  for await (const part of zip.outputStream) parts.push(part as Buffer);
  const path = join(folder, `${count++}.zip`);
  await pipeline([tamper(Buffer.concat(parts))], createWriteStream(path));
  return path;
}

async function unpack(path: string, rules: Partial<UnpackRules> = {}) {
  const target = join(folder, `${count++}`);
  await unpackZip(path, target, { accept: () => true, ...rules });
  return target;
}

const replace = (from: string | Buffer, to: string | Buffer) => (bytes: Buffer) => {
  const changed = Buffer.from(bytes);
  for (let at = changed.indexOf(from); at >= 0; at = changed.indexOf(from, at + 1)) {
    changed.set(Buffer.from(to), at);
  }
  return changed;
};

test('files come out as they went in, with their rights, and what is not wanted stays inside', async () => {
  const path = await pack([
    { path: 'a/称呼.md', text: '雾'.repeat(100) },
    { path: 'run.sh', mode: 0o100755 },
    { path: '.DS_Store' },
  ]);
  const target = await unpack(path, { accept: (entry) => entry.path !== '.DS_Store' });
  expect(await readFile(join(target, 'a/称呼.md'), 'utf8')).toBe('雾'.repeat(100));
  expect((await stat(join(target, 'run.sh'))).mode & 0o777).toBe(0o755);
  expect((await readdir(target)).sort()).toEqual(['a', 'run.sh']);
});

test('a Chinese name in the encoding of an older system is read', async () => {
  const gbk = Buffer.from([0xce, 0xed, 0xb6, 0xc9]);
  const withoutMark = (bytes: Buffer) => {
    const changed = replace('abcd', gbk)(bytes);
    for (const [start, flag] of [
      ['PK\x03\x04', 6],
      ['PK\x01\x02', 8],
    ] as const) {
      changed.writeUInt16LE(
        changed.readUInt16LE(changed.indexOf(start) + flag) & ~0x800,
        changed.indexOf(start) + flag,
      );
    }
    return changed;
  };
  expect(await readdir(await unpack(await pack([{ path: 'abcd' }], withoutMark)))).toEqual([
    '雾渡',
  ]);
});

test.each<[string, Packed, ((bytes: Buffer) => Buffer)?]>([
  ['a way out', { path: 'xx/x.md' }, replace('xx/x', '../x')],
  ['an absolute name', { path: 'xx.md' }, replace('xx.md', '/x.md')],
  ['a backslash', { path: 'a_b.md' }, replace('a_b', 'a\\b')],
  ['a link', { path: 'a', text: '/etc/passwd', mode: 0o120777 }],
  ['a device', { path: 'a', mode: 0o020666 }],
  ['changed bytes', { path: 'a', text: '雾散了' }, replace('雾散了', '雾没散')],
  [
    'a size that is not true',
    { path: 'a', text: '雾'.repeat(200) },
    (bytes) => {
      const changed = Buffer.from(bytes);
      changed.writeUInt32LE(9, changed.indexOf('PK\x01\x02') + 24);
      return changed;
    },
  ],
  ['an end that never came', { path: 'a' }, (bytes) => bytes.subarray(0, -30)],
])('%s is refused', async (_what, entry, tamper) => {
  await expect(unpack(await pack([entry], tamper))).rejects.toThrow('ZIP 中有不安全或损坏的内容');
});

test('whoever counts hears of bytes that the archive did not announce', async () => {
  const path = await pack([{ path: 'a', text: '雾'.repeat(1_000_000) }]);
  const unpacking = unpack(path, {
    count: (bytes) => {
      if (bytes > 0) throw new Error('太多了');
    },
  });
  await expect(unpacking).rejects.toThrow('太多了');
});
