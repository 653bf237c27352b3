import type { BookLedger } from '../../../shared/records/bookLedger';
import { classes } from '../../kit/classes';
import { Fold } from '../../kit/Fold';
import { type LedgerSummaryView, summarizeLedger } from '../model/coverageTexts';
import { Figure } from './Figure';
import style from './source.module.css';

function coverageText({
  hasUncovered,
  hasCovered,
  coveredLabel,
  uncoveredLabel,
}: LedgerSummaryView) {
  if (!hasUncovered) return '已全部拆解';
  return hasCovered ? `已拆 ${coveredLabel} · 未拆 ${uncoveredLabel}` : '尚未拆解';
}

/** What was uploaded, and which chapters have been taken apart. */
export function CoverageRecord({ ledger }: { readonly ledger: BookLedger }) {
  const summary = summarizeLedger(ledger);
  const { fileCount, totalChapters, hasUncovered, riskCount, warnings } = summary;
  return (
    <Fold
      title={
        <>
          上传与覆盖记录
          <span className="cut faint">
            {fileCount} 个文件 · 共 {totalChapters} 章 · {coverageText(summary)}
          </span>
          {riskCount > 0 && <span className="tag tag-warning">{riskCount} 项待确认</span>}
        </>
      }
    >
      <p className="faint">上传与覆盖 · 合并 {summary.mergeCount} 次</p>
      <dl className={style.figures}>
        <Figure name="上传文件" note={<>约 {summary.totalCharsLabel} 字</>}>
          {fileCount} 个 · 共 {totalChapters} 章
        </Figure>
        <Figure
          name="已拆解"
          note={
            <>
              {summary.runCount} 次拆解 · {summary.completedRunCount} 次完成
            </>
          }
        >
          {summary.coveredLabel}
        </Figure>
        <Figure name="尚未拆解" note={hasUncovered ? '续拆只需覆盖这一段' : '全书范围都已有成品'}>
          <span className={classes(hasUncovered && 'is-warning')}>{summary.uncoveredLabel}</span>
        </Figure>
      </dl>
      {warnings.length > 0 && (
        <div className={style.warnings}>
          <p>待确认 {riskCount} 项（拆解时判定，不会自动处理）</p>
          <ul>
            {warnings.map((warning) => (
              <li key={warning}>{warning}</li>
            ))}
          </ul>
        </div>
      )}
    </Fold>
  );
}
