import { create } from 'zustand';
import { type Announcement, fetchAnnouncements } from '../../bridge/announcements';
import { readEntry, writeEntry } from '../../stores/pageStorage';
import { atQuietMoment } from '../../stores/quietMoment';

const announcementSeenKeyPrefix = 'inkloom:announcement:';
const DELAY_MS = 1200;

const utcDay = () => new Date().toISOString().slice(0, 10);

/** A page that knows no platform, as in a plain browser, shows them all. */
function announcementTargetsPlatform({ targetPlatform }: Announcement, platform?: string): boolean {
  if (targetPlatform === 'all' || !platform) return true;
  return targetPlatform === (platform === 'win32' ? 'windows' : 'macos');
}

export function isAnnouncementDue(announcement: Announcement, platform?: string): boolean {
  if (!announcementTargetsPlatform(announcement, platform)) return false;
  const seen = readEntry(announcementSeenKeyPrefix + announcement.id);
  if (seen === null || announcement.displayPolicy === 'always') return true;
  return announcement.displayPolicy === 'daily' && seen !== utcDay();
}

const markAnnouncementSeen = ({ id, displayPolicy }: Announcement): void =>
  writeEntry(announcementSeenKeyPrefix + id, displayPolicy === 'daily' ? utcDay() : '1');

interface AnnouncementStore {
  readonly initialized: boolean;
  /** The one on the screen. */
  readonly current: Announcement | undefined;
  readonly pending: readonly Announcement[];
  initialize(): void;
  close(): void;
}

/** What the maker has to announce, one thing after the other. */
export const useAnnouncementStore = create<AnnouncementStore>()((set, get) => {
  const showNext = () => {
    const [current, ...pending] = get().pending;
    set({ current, pending });
  };
  return {
    initialized: false,
    current: undefined,
    pending: [],
    initialize() {
      if (get().initialized) return;
      set({ initialized: true });
      setTimeout(async () => {
        const platform = window.quenda?.platform;
        const pending = (await fetchAnnouncements()).filter((announcement) =>
          isAnnouncementDue(announcement, platform),
        );
        set({ pending });
        if (pending.length > 0) atQuietMoment(showNext);
      }, DELAY_MS);
    },
    close() {
      const { current } = get();
      if (current) markAnnouncementSeen(current);
      showNext();
    },
  };
});
