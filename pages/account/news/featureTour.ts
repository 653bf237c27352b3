import { isRecord } from '../../../shared/jsonValues';
import { readJsonEntry, writeEntry } from '../../stores/pageStorage';

export const featureTourHighlights = [
  { title: '懂平台的写作专家', note: '番茄重节奏、起点重设定、短剧重钩子，换平台就换笔触。' },
  { title: '一句话开书', note: '从灵感到金手指、章纲、正文，一句话就能开工。' },
  { title: '拆书取料', note: '爆款榜拆成立项骨架，选题不用靠猜。' },
  { title: '技能市场与知识库', note: '技能即插即用，资料跟着项目走。' },
];

export const featureTourUpdates = [
  {
    title: '目标模式 · 番茄完本',
    tag: '新',
    note: '说一句「写完一本」，按 15 万或 30 万字推进；每 10 章停下来等你看。',
  },
  {
    title: '短剧剧本模式',
    tag: '新',
    note: '从市场定位排到分集卡点与剧本，直接交一套 A 组剧本包。',
  },
  {
    title: '小说图书库 · AI 仿写',
    tag: '新',
    note: '知名作品拆成 11 段立项骨架，点名一本就能对着写。',
  },
  { title: '每日情报', tag: '每天更新', note: '榜单与新书变化每天整理好，选题不用自己刷。' },
];

/** Changes with the updates, so that a version with others shows them once more. */
export const featureTourStamp = featureTourUpdates
  .map(({ title, tag }) => `${title}#${tag}`)
  .join('|');

const RECORD_KEY = 'quenda:featureTourSeen';

/** How the tour was closed last. */
interface FeatureTourRecord {
  readonly stamp: string;
  readonly day: string;
  readonly at: string;
  readonly count: number;
}

/** The day in China, written YYYY-MM-DD. */
export const shanghaiDate = (time = new Date()): string =>
  new Date(time.getTime() + 8 * 3_600_000).toISOString().slice(0, 10);

export function readFeatureTourRecord(): Partial<FeatureTourRecord> | undefined {
  const record = readJsonEntry(RECORD_KEY);
  return isRecord(record) ? record : undefined;
}

export const shouldShowFeatureTour = (record?: Partial<FeatureTourRecord>): boolean =>
  !record || (record.day !== shanghaiDate() && record.stamp !== featureTourStamp);

export function writeFeatureTourRecord(): void {
  const { count } = readFeatureTourRecord() ?? {};
  const record: FeatureTourRecord = {
    stamp: featureTourStamp,
    day: shanghaiDate(),
    at: new Date().toISOString(),
    count: (typeof count === 'number' ? count : 0) + 1,
  };
  writeEntry(RECORD_KEY, JSON.stringify(record));
}
