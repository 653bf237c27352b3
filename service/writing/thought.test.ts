import { expect, test } from 'vitest';
import { readThought } from './thought';

async function* stream(...pieces: readonly string[]) {
  for (const content of pieces) yield { choices: [{ delta: { content } }] };
  yield { choices: [{ finish_reason: 'stop' }] };
}

test.each<[readonly string[], readonly string[]]>([
  [['\n\n', ''], []],
  [
    ['\n', '雾', '很大。\n'],
    ['雾', '雾很大。'],
  ],
])('of %j the author hears %j', async (pieces, heard) => {
  const told: string[] = [];
  const { text } = await readThought(stream(...pieces), (said) => told.push(said));
  expect(told).toEqual(heard);
  expect(text).toBe(heard.at(-1) ?? '');
});
