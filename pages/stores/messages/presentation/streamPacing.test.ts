import { describe, expect, test } from 'vitest';
import { nextTypewriterChunk, takeCodePoints } from './streamPacing';

const plain = (length: number) => '字'.repeat(length);

describe('the next piece of streamed text', () => {
  test.each([
    ['a short rest appears whole', plain(5), 5],
    ['without a break it is one step', plain(100), 6],
    ['much waiting text is caught up with', plain(500), 28],
    ['but never by more than the largest step', plain(900), 42],
    ['a break just behind a large step is reached', `${plain(47)}。${plain(900)}`, 48],
    ['it ends with the sentence', '一二三四五。六七八九', 6],
    ['a blank line wins, even before the step', `字字\n\n${plain(8)}`, 4],
    ['emoji count as one', `${'😂'.repeat(5)}。${plain(9)}`, 6],
  ])('%s', (_, text, expected) => {
    const { chunk, rest } = nextTypewriterChunk(text);
    expect([...chunk]).toHaveLength(expected);
    expect(chunk + rest).toBe(text);
  });

  test('a surrogate pair is never torn', () => {
    expect(takeCodePoints('a😂b', 2)).toEqual({ chunk: 'a😂', rest: 'b' });
    expect(takeCodePoints('a', 0)).toEqual({ chunk: '', rest: 'a' });
  });
});
