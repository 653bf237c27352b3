import type { CleaningSummary } from '../../../shared/records/book';

const RULE_LABELS = new Map([
  ['site-notice', '站点声明'],
  ['error-overlay', '报错浮层'],
  ['script-block', '压缩脚本'],
  ['url-only', '纯网址行'],
  ['promo-line', '推广行'],
  ['decoration-only', '纯装饰符'],
  ['trim', '行内站点尾巴'],
]);

interface CleanSummaryView {
  readonly title: string;
  readonly headline: string;
  readonly breakdown: readonly string[];
  readonly applied: boolean;
  readonly inspected: boolean;
  readonly needsAction: boolean;
}

const countCleanable = (summary: CleaningSummary) =>
  summary.removedLines +
  summary.trimmedLines +
  summary.mergedPageDuplicates +
  summary.droppedTocLines;

function cleaningBreakdown(summary: CleaningSummary): readonly string[] {
  const rules = Object.entries(summary.removedByRule)
    .filter(([, count]) => count > 0)
    .sort(([, a], [, b]) => b - a)
    .map(([rule, count]) => `${RULE_LABELS.get(rule) ?? '其他噪声'} ${count}`)
    .join(' · ');
  const parts: readonly (readonly [number, string])[] = [
    [summary.removedLines, `删整行 ${summary.removedLines} 行${rules && `（${rules}）`}`],
    [summary.trimmedLines, `切行内尾巴 ${summary.trimmedLines} 行`],
    [summary.mergedPageDuplicates, `合并分页重复标题 ${summary.mergedPageDuplicates} 处`],
    [
      summary.droppedTocBlocks,
      `剔除目录块 ${summary.droppedTocBlocks} 块（${summary.droppedTocLines} 行）`,
    ],
    [summary.suspicionCount, `待人工判断 ${summary.suspicionCount} 处`],
  ];
  return parts.flatMap(([count, text]) => (count > 0 ? [text] : []));
}

function headlineOf(count: number, applied: boolean, isStored: boolean, isFresh: boolean): string {
  if (isStored && isFresh) {
    return count > 0
      ? `刚检测：源文本里仍有 ${count} 处噪声（分章用的是清洗结果，不影响成品）`
      : '刚检测：源文本已经是清洗后的，没有可清洗项';
  }
  if (applied) return count > 0 ? `已清洗 ${count} 处噪声后分章` : '已清洗：没找到可清洗项';
  const found = count > 0 ? `发现 ${count} 处可清洗的噪声` : '没发现可清洗的噪声';
  return isFresh ? `刚检测完：${found}` : found;
}

/**
 * What cleaning has done for a book, or could do.
 * @param stored is what the last split says
 * @param inspection is what a look at the source has just found
 */
export function summarizeCleaning(
  stored: CleaningSummary | undefined,
  inspection: CleaningSummary | undefined,
): CleanSummaryView {
  const isStored = stored?.applied ?? false;
  const summary = inspection ?? stored;
  if (!summary) {
    return {
      title: '源文本体检',
      headline: '还没检测过',
      breakdown: [],
      applied: false,
      inspected: false,
      needsAction: false,
    };
  }
  const count = countCleanable(summary);
  const applied = isStored || summary.applied;
  const offered = count > 0 ? '源文本可以清洗' : '源文本体检';
  return {
    title: applied ? '源清洗已生效' : offered,
    headline: headlineOf(count, applied, isStored, inspection !== undefined),
    breakdown: cleaningBreakdown(summary),
    applied,
    inspected: true,
    needsAction: !applied && count > 0,
  };
}
