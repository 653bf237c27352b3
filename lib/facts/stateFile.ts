import { beijingDateOf } from '../../shared/calendar';
import type { ReadinessItem } from '../../shared/records/facts';
import { simplified } from '../../shared/simplified';
import { readStateField, stripFieldScaffolding } from '../stateFields';

/** What the work's state document says. */
export interface StateFileFields {
  readonly bookName?: string;
  readonly startedAt?: string;
  readonly oneLine?: string;
  readonly genre?: string;
  readonly phase?: string;
  readonly stage?: string;
  readonly currentVolume?: number;
  readonly currentChapter?: string;
  readonly readiness?: readonly ReadinessItem[];
  readonly recentOutputs?: readonly string[];
}

const STARTED_DATE_KEYS = [
  'started_at',
  'start_date',
  'startedAt',
  '开始日期',
  '开始写作',
  '自记日期',
  'created_at',
];

const stripInlineComment = (value: string | undefined): string | undefined =>
  value?.split(/[#＃]/)[0]?.trim() || undefined;

/** A calendar day in a text. One without a year lies in the given year, or before it if still to come. */
export function extractDate(raw: string, fallbackYear: number, today: string): string | undefined {
  const long = /(\d{4}) *[-/年.] *(\d{1,2}) *[-/月.] *(\d{1,2})/.exec(raw);
  const short = /(?:^|\D)(\d{1,2}) *[-/月.] *(\d{1,2})/.exec(raw);
  const toDate = (year: number | string, month = '', day = '') =>
    `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  if (long) return toDate(long[1] ?? '', long[2], long[3]);
  if (!short) return undefined;
  const date = toDate(fallbackYear, short[1], short[2]);
  return date > today ? toDate(fallbackYear - 1, short[1], short[2]) : date;
}

function readStartDate(text: string, createdAt: string, today: string): string | undefined {
  const created = beijingDateOf(createdAt) || new Date().toISOString();
  const year = Number(created.slice(0, 4));
  for (const key of STARTED_DATE_KEYS) {
    const date = extractDate(readStateField(text, key) ?? '', year, today);
    if (date) return date;
  }
  return undefined;
}

/** The lines below every heading that the test accepts, up to the next heading. */
function linesUnder(text: string, opens: (heading: string) => boolean): string[] {
  let isOpen = false;
  return text.split(/\r?\n/).flatMap((raw) => {
    const line = raw.trim();
    const heading = /^#{1,6}\s+(\S.*)$/.exec(line)?.[1];
    if (heading !== undefined || /^#{1,6}$/.test(line)) {
      isOpen = opens(heading ?? '');
      return [];
    }
    return isOpen && line ? [line] : [];
  });
}

/** A name between the marks of lists, quotes and tables. */
const nameIn = (text: string): string =>
  stripFieldScaffolding(text.replace(/^[\s|>*_-]+|(?<![\s|])[\s|]+$/g, ''));

/** Lines such as "- 设定：世界观[x] 地图[ ]". */
export function readReadinessSection(text: string): ReadinessItem[] {
  return linesUnder(text, (heading) => simplified(heading).includes('就绪态')).flatMap((line) => {
    const colon = line.search(/[:：]/);
    const group = colon > 0 ? nameIn(line.slice(0, colon)) : '';
    if (!group) return [];
    const items = line
      .slice(colon + 1)
      .split(']')
      .slice(0, -1);
    return items.flatMap((item) => {
      const [name = '', mark] = item.split('[');
      const label = mark === undefined ? '' : nameIn(name);
      const done = mark?.trim().toLowerCase() === 'x';
      return label ? [{ group, label, done, source: 'state' as const }] : [];
    });
  });
}

export const readRecentOutputs = (text: string): string[] =>
  linesUnder(text, (heading) => simplified(heading).startsWith('最近产出'))
    .map((line) => line.replace(/^[-*]\s+/, '').trim())
    .filter(Boolean);

/** What 状态.md says of a work that began on the given day. */
export function parseStateFile(text: string, createdAt: string, today: string): StateFileFields {
  const field = (key: string) => readStateField(text, key);
  const volume = stripInlineComment(field('current_volume')) ?? '';
  const readiness = readReadinessSection(text);
  const recentOutputs = readRecentOutputs(text);
  return {
    bookName: field('book_name'),
    startedAt: readStartDate(text, createdAt, today),
    oneLine: field('one_line'),
    genre: field('genre'),
    phase: stripInlineComment(field('phase')),
    stage: stripInlineComment(field('stage')),
    currentVolume: /^\d+$/.test(volume) ? Number(volume) : undefined,
    currentChapter: stripInlineComment(field('current_chapter')),
    readiness: readiness.length > 0 ? readiness : undefined,
    recentOutputs: recentOutputs.length > 0 ? recentOutputs : undefined,
  };
}
