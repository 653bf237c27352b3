import { dramaCalls } from '../daily/stock';

/** Who looks for scripts of short dramas. Since nobody does in truth, an author gets practice for it. */
export const practicePitches = (url: string) =>
  dramaCalls.map(([platform, preferences], index) => ({
    id: index + 1,
    platform,
    pay: '练手',
    preferences,
    url,
  }));
