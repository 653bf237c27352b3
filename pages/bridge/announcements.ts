import { isFilledText, isRecord, listOf } from '../../shared/jsonValues';
import { siteAddress } from './siteAddress';

/** News of the maker's; what else an entry says is read where it is shown. */
export interface Announcement {
  readonly id: string;
  readonly title: string;
  readonly content: string;
  readonly [field: string]: unknown;
}

const isAnnouncement = (value: unknown): value is Announcement =>
  isRecord(value) && [value.id, value.title, value.content].every(isFilledText);

/** Fresh each time; none when the service cannot be asked. */
export async function fetchAnnouncements(): Promise<readonly Announcement[]> {
  try {
    const response = await fetch(`${siteAddress()}/api/announcements`, {
      headers: { Accept: 'application/json' },
      cache: 'no-store',
    });
    const answer: unknown = response.ok ? await response.json() : undefined;
    return listOf(isRecord(answer) ? answer.announcements : undefined).filter(isAnnouncement);
  } catch {
    return [];
  }
}
