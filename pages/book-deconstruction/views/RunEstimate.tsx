/*
 * Previews the run that the draft describes: two bars over the book's chapters, one for what is
 * covered and one for this run, then figures for chapters, batches and words. The plan and the
 * ledger supply the chapter numbers, and estimateDraftWork turns draft, book and plan into batches
 * and words. Until a range is confirmed the figures show placeholders and the second bar stays
 * empty.
 */
import { clamp, grouped, sumOf } from '../../../shared/numbers';
import type { ChapterRange } from '../../../shared/records/deconstruction';
import { classes } from '../../kit/classes';
import { rangeListText } from '../model/coverageTexts';
import { tenThousands } from '../model/numbers';
import type { ReferenceBook } from '../model/records';
import { estimateReuse } from '../model/savedBatches';
import { CHOICE, estimateDraftWork } from '../model/setup';
import { useDraft, usePlan, useWorkbench } from '../state/workbench';
import { Figure } from './Figure';
import style from './setup.module.css';

/**
 * Clamped so that a range reaching past the scale cannot draw outside the bar. The bars appear
 * only when total is above 0, which makes scale nonzero too, so they do not divide by zero.
 */
const percent = (place: number, total: number) => `${clamp((place / total) * 100, 0, 100)}%`;

/** What will come of the draft, beside what has been done. */
export function RunEstimate({ book }: { readonly book: ReferenceBook }) {
  const { rangeConfirmed, ...draft } = useDraft('rangeConfirmed', 'focus', ...CHOICE);
  const ledger = useWorkbench((state) => state.ledger);
  const plan = usePlan();
  const { scope } = plan;
  // A range counts only once it is confirmed and holds at least one chapter; all three figures and
  // the second bar hang on this.
  const isChosen = rangeConfirmed && scope.chapterCount > 0;
  // || rather than ??, so that a plan total of 0 also falls back to the ledger's count.
  const total = plan.total || (ledger?.source.totalChapters ?? 0);
  // The bars are measured by the plan's last chapter number, not by the count of chapters, because
  // ranges are placed by number.
  const scale = plan.last || total;
  const covered = ledger?.deconstruction.coveredRanges ?? [];
  const estimate = estimateDraftWork(draft, book, plan);
  const bookWords = sumOf(book.assets, ({ wordCount }) => wordCount);
  // One tick where each entry of the plan ends, save the last, whose end is the edge of the bar.
  // Ends at 40 and 100 on a scale of 100 give a single tick at 40%.
  const ticks = plan.chapters
    .slice(0, -1)
    .map(({ to }) => <s key={to} style={{ left: percent(to, scale) }} />);
  // Ranges count from 1 and include both ends, hence from - 1 on the left. Chapters 11 to 20 of
  // 100 give left 10% and right 80%, a block 10% wide.
  const bar = (ranges: readonly ChapterRange[]) => (
    <i className={style.measure}>
      {ranges.map(({ from, to }) => (
        <b
          key={from}
          style={{ left: percent(from - 1, scale), right: percent(scale - to, scale) }}
        />
      ))}
      {ticks}
    </i>
  );
  return (
    <section className={style.estimate} aria-label="预览">
      {total > 0 && (
        <>
          <p className={`fine ${style.measureHead}`}>
            <b>全书 {grouped(total)} 章</b>
            <span>{covered.length > 0 ? `已拆 ${rangeListText(covered)}` : '还没有拆过'}</span>
          </p>
          <div className={`fine ${style.measureRow}`}>
            <span>已拆</span>
            {bar(covered)}
          </div>
          <div className={classes('fine', style.measureRow, style.isNow)}>
            <span>本次</span>
            {bar(isChosen ? [{ from: scope.start, to: scope.end }] : [])}
          </div>
        </>
      )}
      <dl className={style.figures}>
        <Figure
          name="覆盖范围"
          note={isChosen ? `第 ${scope.start}–${scope.end} 章` : '先选章节范围'}
        >
          {isChosen ? grouped(scope.chapterCount) : '待选择'}
          {isChosen && <span>章</span>}
        </Figure>
        <Figure name="预计批数" note={draft.speed === 'detailed' ? '按精读档' : '按快速档'}>
          {isChosen ? grouped(estimate.batches) : '—'}
          {isChosen && <span>批</span>}
        </Figure>
        <Figure name="预计字数" note={`全书 ${tenThousands(bookWords)} 万字`}>
          {isChosen ? tenThousands(estimate.words) : '—'}
          {isChosen && <span>万字</span>}
        </Figure>
      </dl>
      <dl className="facts">
        <dt>关注重点</dt>
        <dd>{draft.focus.join('、') || '待选择'}</dd>
        <dt>续拆复用</dt>
        <dd>{estimateReuse(plan, ledger).text}</dd>
      </dl>
    </section>
  );
}
