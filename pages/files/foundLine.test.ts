import { expect, test } from 'vitest';
import { placeInSource, placeOnPage } from './foundLine';

test('a line is found again where its text has changed since the search', () => {
  const places = [
    ['灯。\n桥。\n灯灭了。', 6],
    // Lines were added above it, or taken away.
    ['灯。\n桥。\n\n\n灯灭了。', 8],
    ['雾。\n灯灭了。', 3],
    ['雾。', -1],
  ] as const;
  for (const [source, place] of places) {
    expect(placeInSource({ source, line: 3, words: '灯' }), source).toBe(place);
  }
});

const same = (count: number) => '雾漫过来，灯灭了。'.repeat(count);

/** A bar stands before the words that are meant, in the source and on the page. */
test.each([
  [
    'a title that the page shows twice',
    '# 渡口\n\n雾散了，|渡口空着。',
    '正文 / 渡口渡口约 9 字雾散了，|渡口空着。',
  ],
  [
    'notes that the page leaves out',
    '---\ntitle: 渡口\n---\n\n雾里的渡口。\n\n河底有|渡口。',
    '雾里的渡口。河底有|渡口。',
  ],
  [
    'marks and links',
    '渡口。他把**|渡口**画进[河里](https://a.b/渡口)。',
    '渡口。他把|渡口画进河里。',
  ],
  [
    'paragraphs that say the same',
    `${same(9)}|渡口${same(9)}渡口${same(9)}`,
    `${same(9)}|渡口${same(9)}渡口${same(9)}`,
  ],
  ['words that the page does not show', '[河](|渡口.md)', '河'],
])('the words are found on the page among %s', (_what, source, page) => {
  const place = source.indexOf('|');
  const shown = page.indexOf('|');
  const at = placeOnPage(source.replace('|', ''), place, '渡口', page.replace('|', ''));
  expect(at).toBe(shown < 0 ? undefined : shown);
});
