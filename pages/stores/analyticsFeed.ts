import { create } from 'zustand';
import type { AnalyticsEventInput } from '../../shared/records/analytics';

const MAX_EVENTS = 200;

interface AnalyticsFeed {
  /** Oldest first. */
  readonly events: readonly AnalyticsEventInput[];
  readonly isPanelOpen: boolean;
  add(event: AnalyticsEventInput): void;
  clear(): void;
  togglePanel(): void;
}

/** What these pages have told about their use, for their developers to look at. */
export const useAnalyticsFeed = create<AnalyticsFeed>()((set, get) => ({
  events: [],
  isPanelOpen: false,
  add(event) {
    const { events } = get();
    if (events.some(({ eventId }) => eventId === event.eventId)) return;
    set({ events: [...events, event].slice(-MAX_EVENTS) });
  },
  clear: () => set({ events: [] }),
  togglePanel: () => set({ isPanelOpen: !get().isPanelOpen }),
}));
