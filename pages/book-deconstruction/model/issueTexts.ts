import { failedVolumes, hasWriteDeniedVolume, isSplitDoubtful } from './bookState';
import type { DeconstructionReportView } from './outcomeTexts';
import type { ReferenceBook } from './records';

/** A problem of a book or of a run, with a way out of it. */
export interface WorkbenchIssue {
  readonly id: string;
  readonly severity: 'blocking' | 'notice';
  readonly title: string;
  readonly detail?: string;
  readonly action?: string;
  /** The author can only judge it by the list of chapters. */
  readonly isOfChapters?: true;
}

const SPLIT_CONFIDENCE_NOTICE = 0.8;
const OVERLAP = /重叠|重复上传|疑似重复/;

export const percentText = (share: number): string => `${Math.round(share * 100)}%`;

const confidenceText = ({ confidence }: ReferenceBook, label: string) =>
  confidence === undefined ? '' : `（${label} ${percentText(confidence)}）`;

const reasonsOf = ({ qualityReasons = [] }: ReferenceBook, fallback: string) =>
  qualityReasons.join('\n') || fallback;

const UNSTABLE = '章节标题识别不稳定，拆解范围可能对不准。';

function failedVolumesIssue(book: ReferenceBook): WorkbenchIssue | undefined {
  const failed = failedVolumes(book);
  if (failed.length === 0) return undefined;
  const texts = hasWriteDeniedVolume(book)
    ? {
        title: `${failed.length} 个分卷没能分章：应用写不进参考书目录`,
        action:
          '这不是这本书的数据问题，点「重试」不会有变化。请先确认书库目录可写（目录权限、杀毒/安全软件拦截），或把用户数据目录换到可写的位置。',
      }
    : {
        title: `${failed.length} 个分卷解析失败：这本书的章节清单不完整`,
        action: '可以对失败的分卷点「重试」，或把它移出后再重新上传。',
      };
  const detail = failed
    .map(
      ({ fileName, analysisError }) =>
        `${fileName}\n${analysisError || '解析失败，没有留下具体原因。'}`,
    )
    .join('\n\n');
  return { id: 'asset-failed', severity: 'blocking', ...texts, detail };
}

export function sourceRepairIssue(warnings: readonly string[]): WorkbenchIssue | undefined {
  const overlaps = warnings.filter((warning) => OVERLAP.test(warning));
  if (overlaps.length === 0) return undefined;
  return {
    id: 'source-repair',
    severity: 'blocking',
    title: `${overlaps.length} 项源侧问题要先处理：分卷之间有重叠或重复上传`,
    detail: overlaps.join('\n'),
    action:
      '重叠意味着两卷的章号撞在一起，强跑会把同一章算两遍，成品里的章号是错的。请把重复的那一卷从这本书里移除（或换成正确分卷）后重新上传，分章会按当前清单重算；处理完这段提示会自动消失。',
  };
}

function splitQualityIssue(book: ReferenceBook, isForced: boolean): WorkbenchIssue | undefined {
  if (isSplitDoubtful(book)) {
    const detail = reasonsOf(book, UNSTABLE);
    if (isForced) {
      return {
        id: 'quality-gate',
        severity: 'notice',
        isOfChapters: true,
        title: `已按强制拆解继续${confidenceText(book, '分章可信度')}`,
        detail,
        action: '成品里会标注本次为强制拆解。建议拿到结果后逐章核对章号，有疑问的先当待复核看。',
      };
    }
    return {
      id: 'quality-gate',
      severity: 'blocking',
      isOfChapters: true,
      title: `分章可能不准${confidenceText(book, '可信度')}`,
      detail,
      action: '先核对章节清单再开始；确认接受这份边界的话，在配置页勾选「仍然强行拆解」继续。',
    };
  }
  const { confidence = 1 } = book;
  if (confidence >= SPLIT_CONFIDENCE_NOTICE) return undefined;
  return {
    id: 'quality-low',
    severity: 'notice',
    isOfChapters: true,
    title: `分章可信度 ${percentText(confidence)}，偏低`,
    detail: reasonsOf(book, '章节切分可能有偏差。'),
    action: '建议先核对章节清单。',
  };
}

interface Findings {
  readonly isForced?: boolean;
  readonly sourceWarnings?: readonly string[];
  /** The volumes are not those, or not in the order, that the library has split. */
  readonly areAssetsDirty?: boolean;
  readonly duplicates?: readonly string[];
}

/** All that the author should know of a book before it is taken apart; what blocks comes first. */
export function buildBookIssues(
  book: ReferenceBook | null,
  { isForced = false, sourceWarnings = [], areAssetsDirty, duplicates = [] }: Findings = {},
): readonly WorkbenchIssue[] {
  if (!book) return [];
  const issues = [
    failedVolumesIssue(book),
    sourceRepairIssue(sourceWarnings),
    splitQualityIssue(book, isForced),
    areAssetsDirty && {
      id: 'assets-dirty',
      severity: 'notice' as const,
      title: '分卷或顺序与已落盘的章节索引不一致',
      action: '下次上传 TXT 时会按当前列表重新分章写回。',
    },
    duplicates.length > 0 && {
      id: 'fingerprint-duplicate',
      severity: 'notice' as const,
      title: `${duplicates.length} 个文件和已上传的重复，没有重复计入章节`,
      detail: duplicates.join('\n'),
      action: '同一个文件重复上传时不会重复计入；确认无误可以忽略。',
    },
  ].filter((issue) => issue !== undefined && issue !== false);
  return [...issues.filter(isBlocking), ...issues.filter((issue) => !isBlocking(issue))];
}

export const isBlocking = ({ severity }: WorkbenchIssue): boolean => severity === 'blocking';

/** What a run has left to say, if anything. */
export function reportErrorIssue({
  outcome: { key },
  error = '',
  artifactCount,
}: Pick<DeconstructionReportView, 'outcome' | 'error' | 'artifactCount'>):
  | WorkbenchIssue
  | undefined {
  const hasFailed = key === 'failed' || key === 'no-output';
  const note = error.trim();
  if (!hasFailed && !note) return undefined;
  if (!hasFailed) {
    return { id: 'report-error', severity: 'notice', title: '运行留下了一条说明', detail: note };
  }
  return {
    id: 'report-error',
    severity: 'blocking',
    title: artifactCount > 0 ? '这次运行没有跑完' : '这次运行没有产出成品',
    detail: note || '这次运行结束时没有留下说明。可以打开运行日志，看拆解过程最后停在哪一步。',
    action: '按上面的说明把源头问题处理掉，再重新配置范围重跑；完整记录见运行日志。',
  };
}
