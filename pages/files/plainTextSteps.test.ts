import { expect, test } from 'vitest';
import type { OpenFile } from '../stores/rightPanelTabs';
import { type PlainText, plainText, withOthers, withStep, withTyped } from './plainTextSteps';

const file = (content: string): OpenFile => ({ path: '第一章.txt', content });

/** Types words in front of others, or at the end. */
function type(text: PlainText, words: string, before = ''): PlainText {
  const at = before ? text.value.indexOf(before) : text.value.length;
  const value = text.value.slice(0, at) + words + text.value.slice(at);
  return withTyped(text, value, at + words.length);
}

const beside = (text: PlainText, now: string) => withOthers(text, now, file(now), true);

function steps(text: PlainText, way: 'undo' | 'redo', count: number): PlainText {
  return count === 0 ? text : steps(withStep(text, way), way, count - 1);
}

test('undo and redo go past what others write beside their author', () => {
  const first = plainText('林川没有接话。\n灯灭。', file('林川没有接话。\n灯灭。'));
  const typed = type(type(type(first, '钟响。\n', '灯灭'), '林川笑了'), '。');
  const renamed = beside(typed, '陆渊没有接话。\n钟响。\n雨停。\n灯灭。陆渊笑了。');
  const undone = steps(renamed, 'undo', 5);
  expect(undone.value).toBe('陆渊没有接话。\n雨停。\n灯灭。');
  expect(steps(undone, 'redo', 5).value).toBe(renamed.value);
  const later = beside(undone, '顾言没有接话。\n雨停。\n灯灭。\n天亮。');
  expect(steps(later, 'redo', 2).value).toBe(
    '顾言没有接话。\n钟响。\n雨停。\n灯灭。陆渊笑了\n天亮。',
  );
});

test('what was added among pasted sentences stays without them, and what was taken out does not come back', () => {
  const pasted = type(plainText('雾。', file('雾。')), '船来了又走。桨声远了。灯火灭了。');
  const added = beside(pasted, '雾。船来了又走。钟响。桨声远了。');
  expect(withStep(added, 'undo').value).toBe('雾。钟响。');
  expect(steps(withStep(added, 'undo'), 'redo', 1).value).toBe(added.value);
});

test('a text that took the place of all is a step, and brings back the document that stood there', () => {
  const source = '\uFEFF雾。\r\n灯。\n';
  const typed = type(plainText(source, file(source)), '船。');
  const other = withOthers(typed, '另一章。', file('另一章。'));
  const undone = withStep(other, 'undo');
  expect(undone).toMatchObject({ value: '雾。\n灯。\n船。', source, file: { content: source } });
  expect(steps(undone, 'undo', 3).value).toBe('雾。\n灯。\n');
  expect(steps(undone, 'redo', 3)).toMatchObject({
    value: '另一章。',
    file: { content: '另一章。' },
  });
});

test('whatever two have written, a redo of all that was undone leads back to it', () => {
  for (let seed = 1; seed <= 200; seed += 1) {
    let state = seed * 7919;
    const pick = (count: number) => {
      state = (state * 1103515245 + 12345) % 2147483648;
      return Math.floor((state / 2147483648) * count);
    };
    const places = (text: string) => ['', ...text.split(/(?<=。)/)].slice(0, -1);
    let text = plainText('林川没有接话。\n\n雾起。灯灭。\n', file(''));
    for (let step = 0; step < 12; step += 1) {
      const parts = places(text.value);
      const at = parts.slice(0, 1 + pick(parts.length)).join('').length;
      const words = `${pick(2) ? '\n\n' : ''}林川听见第${step}声钟响。`;
      const longer = text.value.slice(0, at) + words + text.value.slice(at);
      const hero = pick(2) ? '林川' : '陆渊';
      if (pick(2)) text = withTyped(text, longer, at + words.length);
      else text = beside(text, pick(2) ? longer : text.value.replace(/林川|陆渊/g, hero));
    }
    const undone = steps(text, 'undo', 12);
    expect(steps(undone, 'redo', 12).value, `seed ${seed}`).toBe(text.value);
  }
});
