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

/** Anyone may read the rankings: no account goes with the question. */
async function read(path: string, query: object = {}): Promise<unknown> {
  const address = new URL(siteAddress() + path);
  for (const [name, value] of Object.entries(query)) {
    if (value) address.searchParams.set(name, `${value}`);
  }
  const response = await fetch(address, { cache: 'no-store', credentials: 'omit' });
  if (response.ok) return response.json();
  const answer: unknown = await response.json().catch(() => undefined);
  const reason = isRecord(answer) ? textOf(answer.error) : undefined;
  throw new Error(reason ?? `读取失败（${response.status}）`);
}

export const readFacets = async () => (await read('/api/rank/facets')) as RankFacets;

export const readBooks = async (filters: BookFilters, page: number) =>
  (await read('/api/rank/books', { ...filters, page })) as RankBookPage;

/** 12345 as 1.2万; a number that nobody knows as a dash. */
export function formatLibraryCount(value: number): string {
  if (!Number.isFinite(value) || value <= 0) return '—';
  return value >= 10_000 ? `${(value / 10_000).toFixed(1)}万` : `${value}`;
}
