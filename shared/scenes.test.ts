import { expect, test } from 'vitest';
import { applySceneBinding, defaultSceneDefinition, mergeSceneDefinition } from './scenes';

const novel = defaultSceneDefinition();
const pageOf = (definition: typeof novel, id: string) =>
  definition.pages.find((page) => page.id === id);

test('the built-in table cannot be changed through a copy', () => {
  (defaultSceneDefinition().pages as unknown[]).length = 0;
  expect(defaultSceneDefinition().pages.map(({ id }) => id)).toEqual([
    'overview',
    'settings',
    'characters',
    'plot',
    'manuscript',
  ]);
  expect(defaultSceneDefinition('short-drama')).toMatchObject({
    label: '短剧剧本',
    pages: { length: 5, 3: { id: 'episodes', order: 4, sourcePath: '' } },
  });
});

test('the author’s own file wins over the folders that were found', () => {
  const bound = applySceneBinding(novel, {
    pages: {
      settings: { dirs: [' ', '设定/', '世界观/'], parser: 'by-guess' },
      plot: { dirs: ['大纲/'], parser: 'by-file' },
    },
  });
  expect(pageOf(bound, 'settings')).toMatchObject({ sourcePath: '设定/', parser: 'by-heading' });
  const merged = mergeSceneDefinition(bound, { pages: [{ id: 'settings', sourcePath: '' }] });
  expect(pageOf(merged, 'settings')?.sourcePath).toBe('');
  expect(pageOf(merged, 'plot')).toMatchObject({ sourcePath: '大纲/', parser: 'by-file' });
});

test('what the file says wrongly falls back field by field', () => {
  const merged = mergeSceneDefinition(novel, {
    pages: [
      { id: 'characters', label: '旧名' },
      { id: ' characters ', order: 1, sections: ['a', 1] },
      { id: 'plot', label: ' ', order: '0', enabled: false },
      { id: 'unknown', label: '多出来的一页' },
    ],
    groups: [
      { id: 'setup', label: '世界' },
      { id: ' writing', label: '不算' },
    ],
    targets: { chapters: 300, words: 0 },
  });
  expect(merged.pages.map(({ label }) => label)).toEqual([
    '概览',
    '人物谱系',
    '世界观',
    '剧情大纲',
    '正文',
  ]);
  expect(pageOf(merged, 'plot')).toMatchObject({ order: 4, enabled: false });
  expect(merged.groups.map(({ label }) => label)).toEqual(['概览', '世界', '写章']);
  expect(merged.targets).toEqual({ chapters: 300 });
  expect(mergeSceneDefinition(novel, [])).toEqual(novel);
});
