import { create } from 'zustand';
import type { FeatureRelease } from '../../shared/records/account';
import { bridge } from '../bridge/bridge';
import { readEntry, writeEntry } from './pageStorage';

const LAST_SEEN_KEY = 'quenda:versionUpdates:lastSeen';

/** Newest first. Days compare as text, the versions of one day by their numbers. */
export const sortReleases = (releases: readonly FeatureRelease[]): readonly FeatureRelease[] =>
  releases.toSorted(
    (a, b) =>
      Number(b.releasedAt > a.releasedAt) - Number(b.releasedAt < a.releasedAt) ||
      b.version.localeCompare(a.version, undefined, { numeric: true }),
  );

const webReleases = (releases: readonly FeatureRelease[]) =>
  releases.filter(({ platform }) => platform === 'web');

/** How many the author has not seen yet. Those of the desktop come with the program, and never count. */
export function unseenReleaseCount(releases: readonly FeatureRelease[], lastSeen: string): number {
  const published = webReleases(releases);
  if (published.length === 0) return 0;
  const seen = published.find(({ version }) => version === lastSeen);
  return seen ? published.filter(({ releasedAt }) => releasedAt > seen.releasedAt).length : 1;
}

interface FeatureReleaseStore {
  readonly unseenCount: number;
  /** Counts anew; nobody is told when that fails. */
  refresh(): Promise<void>;
  /** The author has the list before them. */
  markSeen(releases: readonly FeatureRelease[]): void;
}

export const useFeatureReleases = create<FeatureReleaseStore>()((set) => ({
  unseenCount: 0,
  async refresh() {
    const releases = await bridge.getFeatureUpdates().catch(() => []);
    const lastSeen = readEntry(LAST_SEEN_KEY) ?? '';
    set({ unseenCount: unseenReleaseCount(releases as readonly FeatureRelease[], lastSeen) });
  },
  markSeen(releases) {
    const [latest] = sortReleases(webReleases(releases));
    if (!latest) return;
    writeEntry(LAST_SEEN_KEY, latest.version);
    set({ unseenCount: 0 });
  },
}));
