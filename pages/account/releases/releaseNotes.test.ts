import { expect, test } from 'vitest';
import type { FeatureRelease } from '../../../shared/records/account';
import { groupReleaseItems, releaseDateLabel, releaseVersionLabel } from './releaseNotes';

test('writes versions and days for reading', () => {
  expect(releaseVersionLabel({ platform: 'web', version: 'web-v3.12' })).toBe('3.12');
  expect(releaseVersionLabel({ platform: 'desktop', version: '1.4.0' })).toBe('1.4.0');
  expect(releaseDateLabel('2024-05-03')).toBe('2024 年 5 月 3 日');
  expect(releaseDateLabel('soon')).toBe('');
});

test('groups the items by their kind, each in the order of its maker', () => {
  const item = (category: string, title: string, sortOrder: number) =>
    ({ id: title, category, title, sortOrder }) as FeatureRelease['items'][number];
  const groups = groupReleaseItems([
    item('fix', 'a', 1),
    item('feature', 'c', 5),
    item('feature', 'b', 2),
    item('rumour', 'd', 1),
  ]);
  expect(groups.map(({ label, items }) => [label, items.map(({ title }) => title)])).toEqual([
    ['新增功能', ['b', 'c']],
    ['Bug 修复', ['a']],
  ]);
});
