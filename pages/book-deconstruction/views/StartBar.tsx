import { grouped, sumOf } from '../../../shared/numbers';
import { Button } from '../../kit/Button';
import { LANDING } from '../../shell/keptFocus';
import type { ReferenceBook } from '../model/records';
import { estimateReuse } from '../model/savedBatches';
import { startGate, startRun } from '../state/runActions';
import { useDraft, usePlan, useWorkbench } from '../state/workbench';
import style from './setup.module.css';

/** What a start would do, or what keeps it back. */
export function StartBar({ book }: { readonly book: ReferenceBook }) {
  const plan = usePlan();
  const { scope, batches } = plan;
  const chapters = sumOf(book.assets, ({ chapterCount }) => chapterCount);
  const { step, progress } = useDraft('step', 'progress');
  const ledger = useWorkbench((state) => state.ledger);
  const reason = useWorkbench(startGate);
  const { savedBatches } = estimateReuse(plan, ledger);
  const range = scope.chapterCount > 0 ? ` · 第 ${scope.start}–${scope.end} 章` : '';
  return (
    <footer className={style.startBar}>
      <span className="cut">
        {book.title} · {grouped(chapters)} 章
      </span>
      <span className="grow" />
      {step === 'running' ? (
        <>
          <span className="num">运行中 · {progress}%</span>
          <Button
            tone="primary"
            {...LANDING}
            onClick={() => useWorkbench.setState({ view: 'running' })}
          >
            查看进度
          </Button>
        </>
      ) : (
        <>
          {reason ? (
            <span className={style.reason}>{reason}</span>
          ) : (
            <span className="num">
              {grouped(scope.chapterCount)} 章 · {grouped(batches)} 批
              {savedBatches > 0 && <span className="faint">　少 {savedBatches} 批</span>}
            </span>
          )}
          <Button tone="primary" disabled={reason !== undefined} onClick={startRun}>
            开始拆解{range}
          </Button>
        </>
      )}
    </footer>
  );
}
