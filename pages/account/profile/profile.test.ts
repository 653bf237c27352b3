import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { avatarProblem, centredSquare } from './prepareAvatarUpload';
import { presetAvatarPath, presetAvatars, presetIdOfAvatarUrl } from './presetAvatars';

test('every preset has its picture, and is known again by its address', () => {
  for (const { id } of presetAvatars) {
    expect(existsSync(`public/${presetAvatarPath(id)}`)).toBe(true);
    expect(presetIdOfAvatarUrl(`https://a.cn/avatars/preset/${id}.png`)).toBe(id);
  }
  expect(presetIdOfAvatarUrl('data:image/jpeg;base64,a')).toBeUndefined();
  expect(presetIdOfAvatarUrl(null)).toBeUndefined();
});

const LIMIT = 10 * 1024 * 1024;

test.each([
  ['image/png', LIMIT, undefined],
  ['image/png', LIMIT + 1, '原始图片不能超过 10MB'],
  ['image/gif', 1, '请选择 JPG、PNG 或 WebP 图片'],
  ['', 1, '请选择 JPG、PNG 或 WebP 图片'],
])('takes a picture of type %j and %d bytes, or says why not', (type, size, problem) => {
  expect(avatarProblem({ type, size })).toBe(problem);
});

test('cuts the middle out of a picture', () => {
  expect(centredSquare({ width: 1000, height: 600 })).toEqual({ x: 200, y: 0, side: 600 });
});
