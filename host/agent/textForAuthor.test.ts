import { expect, test } from 'vitest';
import { textForAuthor } from './textForAuthor';

const FENCE = '```';
const ROUND = `${FENCE}inkloom-goal-round\n{"action":"advance"}\n${FENCE}`;
const CODE = `${FENCE}js\nlet x;\n${FENCE}`;

test.each([
  ['a block for the workbench', `好。\n\n${ROUND}`, '好。\n\n'],
  ['words behind it', `好。\n${ROUND}\n还有。`, '好。\n\n还有。'],
  ['code', `看：\n${CODE}\n`, `看：\n${CODE}\n`],
  [
    'both, behind signs within a line',
    `用${FENCE}x${FENCE}写\n${CODE}\n${ROUND}`,
    `用${FENCE}x${FENCE}写\n${CODE}\n`,
  ],
])('an author reads %s as it is meant', (_what, reply, read) => {
  expect(textForAuthor(reply)).toBe(read);
});

test('what an author has read of a growing answer is never taken back', () => {
  const reply = `好。\n\n${CODE}\n\n${ROUND}\n完。`;
  let read = '';
  for (let length = 1; length <= reply.length; length += 1) {
    const next = textForAuthor(reply.slice(0, length));
    expect(next.startsWith(read)).toBe(true);
    expect(next).not.toContain('inkloom');
    read = next;
  }
  expect(read).toBe(`好。\n\n${CODE}\n\n\n完。`);
});
