import { expect, test } from 'vitest';
import { inNameOrder, inOrderOfNumerals } from './sorting';

const sorted = (names: readonly string[]) => inNameOrder(names, (name) => name);

test.each([
  ['卷一', '卷二', '卷六', '第七卷 夜', '卷八', '卷九', '卷十', '卷11', '第十二卷'],
  ['卷壹 雪', '卷貳 雨', '卷參 霜', '第肆卷', '第拾贰卷'],
  ['第一卷陆家庄', '第二卷一剑西来', '第三卷九州', '第四卷'],
  ['番外.md', '番外一.md', '番外二.md', '番外二（中）.md', '番外二（下）.md', '番外十.md'],
  ['上卷', '中卷', '下卷', '设定'],
  ['上.md', '中.md', '下.md'],
  ['雾渡上（全本）.txt', '雾渡中（全本）.txt', '雾渡下（全本）.txt'],
  ['01 雪.md', '２ 雨.md', '03 霜.md', '１０ 风.md', '11 云.md'],
  ['第2章.md', '第３章.md', '第十章 雨.md', '第11章.md', '第一〇一章.md', '第兩百章.md'],
  ['一.md', '二十.md', '千金.md', '三国.md', '三体.md'],
  ['卷一', '卷一/第一章.md', '卷一/第二章.md', '卷一 雪/第一章.md'],
])('by name %s comes before %s, then %s …', (...names) => {
  expect(sorted(names.toSorted())).toEqual(names);
});

test('the order of names does not depend on how they came, also of those that read alike', () => {
  let seed = 1;
  const random = (limit: number) => {
    seed = (seed * 48_271) % 0x7fffffff;
    return seed % limit;
  };
  const pieces = '第 卷 章 部 一 二 十 百 〇 上 中 下 （ ） 0 1 ２ １ 万 雪 a A . / - é é'.split(
    ' ',
  );
  const randomName = () =>
    Array.from({ length: 1 + random(6) }, () => pieces[random(pieces.length)]).join('');
  const names = [...new Set(Array.from({ length: 400 }, randomName))];
  for (const sort of [sorted, inOrderOfNumerals]) {
    const order = sort(names);
    const places = new Map(order.map((name, place) => [name, place]));
    expect(sort(names.toReversed())).toEqual(order);
    for (let i = 0; i < 2000; i++) {
      const two = [names[random(names.length)] ?? '', names[random(names.length)] ?? ''];
      const [first = '', second = ''] = sort(two);
      expect(places.get(first)).toBeLessThanOrEqual(places.get(second) ?? -1);
    }
  }
});
