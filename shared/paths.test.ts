import { expect, test } from 'vitest';
import { normalizeRelativePath, normalizeRelativeProjectPathForComparison } from './paths';

test.each([
  ['chapters\\01.md', 'chapters/01.md'],
  ['//a/b/', 'a/b/'],
  ['../a', '../a'],
  [undefined, ''],
])('the relative path %j becomes %j', (path, expected) => {
  expect(normalizeRelativePath(path)).toBe(expected);
});

test.each(['正文/a.md', '.\\正文\\A.md', './/正文/a.MD', '/正文/a.md'])(
  '%s names the same file as the others',
  (path) => {
    expect(normalizeRelativeProjectPathForComparison(path)).toBe('正文/a.md');
  },
);
