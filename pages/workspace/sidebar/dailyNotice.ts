import { twoDigits } from '../../../shared/numbers';
import { readEntry, writeEntry } from '../../stores/pageStorage';

const STORAGE_KEY = 'quenda:dailyNoticeSeenDate';

/** The author's own calendar day, such as 2026-05-03. */
const localDate = (now: Date): string =>
  [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(twoDigits).join('-');

export const isDailyNoticeUnread = (now = new Date()): boolean =>
  readEntry(STORAGE_KEY) !== localDate(now);

export const markDailyNoticeSeen = (now = new Date()): void =>
  writeEntry(STORAGE_KEY, localDate(now));
