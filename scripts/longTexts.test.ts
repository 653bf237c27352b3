import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { expect, test } from 'vitest';

/** What reads strangers' documents and the answers of models. Both may hold one sign without end. */
const ROOMS = [
  'lib',
  'shared',
  'pages/reading/document',
  'pages/reading/syntax',
  'pages/workspace/message',
];
const SIGNS = [
  ...' \n\u2028[(（`"{<*#-0a一/|“：，.~=第章【',
  '![',
  '](',
  '\\"',
  '<p ',
  '_a ',
  '才能',
  'EP',
];
/** The one has to name each folder of a path in full, the other reads only the program's own patterns. */
const FREE = ['ancestorDirectories', 'inBothWritings'];

const REMEDY =
  'From each of these signs a pattern reads all that follow. Let it begin where none stands before, (?<!x)x+$, or end at its own first sign, [^[\\]]*, or bound it, x{0,99}.';

/** In milliseconds of the processor, which count nothing of what else keeps the machine busy. */
function timeOf(read: (text: string) => unknown, text: string): number {
  const start = process.cpuUsage();
  try {
    Promise.resolve(read(text)).catch(() => undefined);
  } catch {
    // It takes something else than a text.
  }
  const { user, system } = process.cpuUsage(start);
  return (user + system) / 1000;
}

/**
 * Where each sign is read with all behind it, a text eight times as long takes 64 times as long, and not eight. A
 * busy machine makes one time three times longer than it should be, but not each of five.
 */
function isSlow(read: (text: string) => unknown, begin: string, sign: string): boolean {
  const time = (length: number) => timeOf(read, `${begin}${sign.repeat(length / sign.length)}x\n!`);
  const fastest = (length: number) => Math.min(...[1, 2, 3, 4, 5].map(() => time(length)));
  const takes = (length: number, ms: number) => time(length) > ms && fastest(length) > ms;
  if (takes(500, 200) || takes(5000, 200)) return true;
  return time(5000) > 2 && takes(20_000, 40) && fastest(20_000) > 24 * fastest(2500);
}

test.each(ROOMS)('%s reads long texts in a time that grows with their length', async (room) => {
  const slow: string[] = [];
  for (const file of readdirSync(room, { recursive: true, encoding: 'utf8' })) {
    if (!/(?<!\.test|\.d)\.ts$/.test(file)) continue;
    const exported: Record<string, unknown> = await import(resolve(room, file));
    for (const [name, read] of Object.entries(exported)) {
      if (typeof read !== 'function' || read.length === 0 || FREE.includes(name)) continue;
      const sign = SIGNS.find((one) =>
        ['', '第1'].some((begin) => isSlow(read as (text: string) => unknown, begin, one)),
      );
      if (sign) slow.push(`${room}/${file}: ${name}, ${JSON.stringify(sign)}`);
    }
  }
  expect(slow, REMEDY).toEqual([]);
});
