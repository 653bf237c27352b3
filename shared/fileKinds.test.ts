import { expect, test } from 'vitest';
import { fileKindOf, imageTypeLabel, isEditableTextPath } from './fileKinds';

test.each([
  ['正文/第一章.MD?view=1', 'markdown', true],
  ['正文/番外#3.md', 'markdown', true],
  ['谁?.md', 'markdown', true],
  ['人物表.csv', 'spreadsheet', true],
  ['人物表.xlsx', 'spreadsheet', false],
  ['.gitignore', 'config', true],
  ['封面.PNG', 'image', false],
  ['v1.0/说明', 'text', false],
  ['未知.abc', 'text', false],
])('%s is of kind %s', (path, kind, isEditable) => {
  expect([fileKindOf(path), isEditableTextPath(path)]).toEqual([kind, isEditable]);
});

test('folders and pictures', () => {
  expect(fileKindOf('正文.md', 'directory')).toBe('folder');
  expect([imageTypeLabel('a/封面.webp'), imageTypeLabel('封面')]).toEqual(['WEBP', 'IMAGE']);
});
