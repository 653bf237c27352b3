import { beforeEach, expect, test, vi } from 'vitest';
import type { Announcement } from '../../bridge/announcements';

const entries = new Map<string, string>();
vi.mock('../../stores/pageStorage', () => ({
  readEntry: (key: string) => entries.get(key) ?? null,
  writeEntry: (key: string, text: string) => entries.set(key, text),
  readJsonEntry: (key: string) => JSON.parse(entries.get(key) ?? 'null'),
}));
vi.mock('../../stores/quietMoment', () => ({
  atQuietMoment: (callback: () => void) => callback(),
}));

const { isAnnouncementDue, useAnnouncementStore } = await import('./announcementStore');
const tour = await import('./featureTour');

const announcement = (change: Partial<Announcement> = {}): Announcement => ({
  id: 'a',
  title: '维护',
  content: '周日凌晨。',
  targetPlatform: 'all',
  displayPolicy: 'once',
  ...change,
});

beforeEach(() => {
  entries.clear();
  vi.setSystemTime(new Date('2026-03-01T04:00:00Z'));
});

test.each([
  ['once', '1', false],
  ['whatever', '1', false],
  ['always', '1', true],
  ['daily', '2020-01-01', true],
  ['daily', '2026-03-01', false],
  ['once', undefined, true],
])('an announcement shown %s and seen %j is due: %j', (displayPolicy, seen, isDue) => {
  if (seen) entries.set('inkloom:announcement:a', seen);
  expect(isAnnouncementDue(announcement({ displayPolicy }))).toBe(isDue);
});

test.each([
  ['windows', 'win32', true],
  ['macos', 'win32', false],
  ['macos', 'darwin', true],
  ['macos', undefined, true],
])('an announcement for %s on %s is due: %j', (targetPlatform, platform, isDue) => {
  expect(isAnnouncementDue(announcement({ targetPlatform }), platform)).toBe(isDue);
});

test('closing one marks it as seen and shows the next', () => {
  const next = announcement({ id: 'b' });
  useAnnouncementStore.setState({ current: announcement(), pending: [next] });
  useAnnouncementStore.getState().close();
  expect(entries.get('inkloom:announcement:a')).toBe('1');
  expect(useAnnouncementStore.getState()).toMatchObject({ current: next, pending: [] });
  useAnnouncementStore.getState().close();
  expect(useAnnouncementStore.getState().current).toBeUndefined();
});

test('the tour shows once, and again on another day with other updates', () => {
  expect(tour.shouldShowFeatureTour(tour.readFeatureTourRecord())).toBe(true);
  tour.writeFeatureTourRecord();
  tour.writeFeatureTourRecord();
  const record = tour.readFeatureTourRecord();
  expect(record).toMatchObject({ count: 2, stamp: tour.featureTourStamp });
  expect(tour.shouldShowFeatureTour(record)).toBe(false);
  expect(tour.shouldShowFeatureTour({ ...record, stamp: 'older' })).toBe(false);
  expect(tour.shouldShowFeatureTour({ ...record, stamp: 'older', day: '2020-01-01' })).toBe(true);
  expect(tour.shouldShowFeatureTour({ ...record, day: '2020-01-01' })).toBe(false);
  expect(tour.shanghaiDate(new Date('2026-03-01T16:30:00Z'))).toBe('2026-03-02');
});
