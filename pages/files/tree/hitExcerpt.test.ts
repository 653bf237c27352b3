import { expect, test } from 'vitest';
import { hitExcerpt } from './hitExcerpt';

test('a line that was found is cut before its words, never in them', () => {
  const lines = [
    ['桥上的灯灭了。', '灯', '桥上的[灯]灭了。'],
    ['雾从河面上漫过来的时候，灯灭了。', '灯', '…上漫过来的时候，[灯]灭了。'],
    ['The Lamp is out.', 'lamp', 'The [Lamp] is out.'],
    // The host tells only the beginning of a long line.
    ['雾从河面上漫过来', '灯', '雾从河面上漫过来[]'],
  ] as const;
  for (const [line, wanted, shown] of lines) {
    const { before, words, after } = hitExcerpt(line, wanted);
    expect(`${before}[${words}]${after}`).toBe(shown);
  }
});
