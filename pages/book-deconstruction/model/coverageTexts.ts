import { completedRuns } from '../../../shared/analysedFiles';
import { grouped } from '../../../shared/numbers';
import type { BookLedger, LedgerSourceFile } from '../../../shared/records/bookLedger';
import type { ChapterRange } from '../../../shared/records/deconstruction';
import { chapterRangeText } from './numbers';
import type { ReferenceBook } from './records';

const RELATIONS = new Map([
  ['first', '本书第一个文件'],
  ['continues', '紧接上一卷'],
  ['restarts', '本卷从第一章重新编号'],
  ['overlaps', '与上一卷章号重叠'],
  ['gap', '与上一卷之间断号'],
  ['unnumbered', '标题无章号，无法比对'],
]);
const SHOWN_RANGES = 4;

/** One uploaded file, as the author reads of it. */
export interface LedgerFileRow {
  readonly assetId: string;
  readonly fileName: string;
  readonly state: LedgerSourceFile['state'];
  readonly batchLabel: string;
  readonly uploadedAtLabel: string;
  readonly rangeLabel: string;
  readonly chapterLabel: string;
  readonly relationLabel: string;
  readonly risky: boolean;
  readonly fingerprintLabel: string;
}

export const rangeText = (from?: number, to?: number): string =>
  from && to ? chapterRangeText(from, to) : '—';

export function rangeListText(ranges: readonly ChapterRange[], none = '无'): string {
  if (ranges.length === 0) return none;
  const shown = ranges.slice(0, SHOWN_RANGES).map(({ from, to }) => chapterRangeText(from, to));
  const more = ranges.length > SHOWN_RANGES ? ` 等 ${ranges.length} 段` : '';
  return `${shown.join('、')}${more}`;
}

const uploadTime = new Intl.DateTimeFormat('zh-CN', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

function timeLabel(time: string): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? '时间未知' : uploadTime.format(date);
}

export const isDuplicate = ({ state }: Pick<LedgerSourceFile, 'state'>): boolean =>
  state === 'fingerprint-duplicate';

export const buildLedgerFileRows = (ledger: BookLedger | null): readonly LedgerFileRow[] =>
  (ledger?.source.files ?? []).map((file) => {
    const relation = ledger?.source.relations.find(({ assetId }) => assetId === file.assetId);
    const isCounted = !isDuplicate(file);
    return {
      assetId: file.assetId,
      fileName: file.fileName,
      state: file.state,
      batchLabel: `第 ${file.batchNo} 批上传`,
      uploadedAtLabel: timeLabel(file.uploadedAt),
      rangeLabel: isCounted ? rangeText(file.fromGlobalNo, file.toGlobalNo) : '未计入章数',
      chapterLabel: isCounted
        ? `${grouped(file.chapterCount)} 章 · 约 ${grouped(file.charCount)} 字`
        : '内容在其他文件里都有',
      relationLabel: relation ? (RELATIONS.get(relation.kind) ?? '未知关系') : '',
      risky: !isCounted || relation?.kind === 'overlaps',
      fingerprintLabel: file.shortHash || '—',
    };
  });

/** How much of a book has been taken apart. */
export const coverageOf = ({ deconstruction }: BookLedger) => ({
  coveredLabel: rangeListText(deconstruction.coveredRanges, '尚未拆解'),
  uncoveredLabel: rangeListText(deconstruction.uncoveredRanges, '全部已拆解'),
  hasCovered: deconstruction.coveredRanges.length > 0,
  hasUncovered: deconstruction.uncoveredRanges.length > 0,
});

export type LedgerSummaryView = ReturnType<typeof summarizeLedger>;

export function summarizeLedger(ledger: BookLedger) {
  const { source, deconstruction } = ledger;
  return {
    ...coverageOf(ledger),
    mergeCount: source.mergeCount,
    fileCount: source.files.length,
    totalChapters: source.totalChapters,
    totalCharsLabel: grouped(source.totalChars),
    runCount: deconstruction.runs.length,
    completedRunCount: completedRuns(ledger).length,
    warnings: source.warnings,
    riskCount: source.warnings.length + source.files.filter(isDuplicate).length,
  };
}

/** What else goes with runs: the next one would have taken over what they have read. */
export const lossNote = (ledger: BookLedger | null, runIds: readonly string[]): string =>
  ledger?.deconstruction.runs.some(
    ({ runId, batches }) => runIds.includes(runId) && batches.passed > 0,
  )
    ? '读过的批次也会删掉，别的拆解没有读过的，下次要重新读。'
    : '';

/** Whether the volumes are not those, or not in the order, that the library has split. */
export function areAssetsDirty({ assets }: ReferenceBook, ledger: BookLedger): boolean {
  const paths = (files: readonly { readonly filePath?: string }[]) =>
    files.flatMap(({ filePath }) => filePath || []).join('\n');
  const split = ledger.source.files.filter((file) => !isDuplicate(file));
  return paths(split) !== paths(assets);
}
