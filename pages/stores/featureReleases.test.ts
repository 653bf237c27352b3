import { expect, test } from 'vitest';
import type { FeatureRelease } from '../../shared/records/account';
import { sortReleases, unseenReleaseCount } from './featureReleases';

const release = (
  version: string,
  releasedAt: string,
  platform: FeatureRelease['platform'] = 'web',
): FeatureRelease => ({ id: version, version, releasedAt, platform, title: '', items: [] });

const may = release('web-v1.9', '2026-05-01');
const june = release('web-v1.10', '2026-06-01');

test.each<[string, readonly FeatureRelease[], string, number]>([
  ['nothing published', [release('1.0', '2026-07-01', 'desktop')], '', 0],
  ['never looked', [may, june], '', 1],
  ['one newer', [may, june, release('2.0', '2026-07-01', 'desktop')], 'web-v1.9', 1],
  ['all seen', [may, june], 'web-v1.10', 0],
  ['a version that is gone', [may, june], 'web-v0.1', 1],
])('counts unseen releases: %s', (_, releases, lastSeen, count) => {
  expect(unseenReleaseCount(releases, lastSeen)).toBe(count);
});

test('the newest release comes first, and 10 counts more than 9', () => {
  const sameDay = release('web-v1.9.1', '2026-06-01');
  expect(sortReleases([may, sameDay, june])).toEqual([june, sameDay, may]);
});
