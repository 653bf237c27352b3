import { isRecord, textOf } from '../../../shared/jsonValues';
import type { BookChannel, RankBookPage, RankFacets } from '../../../shared/records/rankedBook';
import { siteAddress } from '../../bridge/siteAddress';

/** What narrows the shelf; whatever is not set lets every book pass. */
export interface BookFilters {
  readonly channel?: BookChannel;
  readonly rankType?: string;
  readonly category?: string;
  readonly platform?: string;
  readonly q?: string;
}

/**
 * Anyone may read the rankings: no account goes with the question. The answer has to hold these lists:
 * anything on the way may speak in the site's place.
 */
async function read<Answer>(
  path: string,
  lists: readonly (keyof Answer)[],
  query: object = {},
): Promise<Answer> {
  const address = new URL(siteAddress() + path);
  for (const [name, value] of Object.entries(query)) {
    if (value) address.searchParams.set(name, `${value}`);
  }
  const response = await fetch(address, { cache: 'no-store', credentials: 'omit' }).catch(() => {});
  const answer = await response?.json().catch(() => undefined);
  if (response && !response.ok) {
    throw new Error((isRecord(answer) && textOf(answer.error)) || `读取失败（${response.status}）`);
  }
  if (lists.every((name) => Array.isArray(answer?.[name]))) return answer;
  throw new Error('读取书架失败');
}

export const readFacets = () => read<RankFacets>('/api/rank/facets', ['categories', 'platforms']);

export const readBooks = (filters: BookFilters, page: number) =>
  read<RankBookPage>('/api/rank/books', ['items'], { ...filters, page });

/** 12345 as 1.2万; a number that nobody knows as a dash. */
export function formatLibraryCount(value: number): string {
  if (!Number.isFinite(value) || value <= 0) return '—';
  return value >= 10_000 ? `${(value / 10_000).toFixed(1)}万` : `${value}`;
}
