import type { FeatureRelease } from '../../shared/records/account';

/** What the maker has to tell. A service of one's own has nothing to tell, until a test fills it. */
export interface News {
  releases: readonly FeatureRelease[];
  announcements: readonly unknown[];
}

export const noNews = (): News => ({ releases: [], announcements: [] });
