/*
 * Draws the column of deconstruction results for the shown book, either as a list or as the detail
 * of one result. ResultsPanel narrows the store's records to that book and looks up the selected
 * id among them: a hit shows ResultDetail, a miss shows ResultsList. Rows keep no selection of
 * their own; a click goes through selectRecord to the store, and the panel redraws from there.
 * Within the list, runs still active are drawn apart from ended records, so one run does not turn
 * up in both.
 */
import { useRef } from 'react';
import type { ActiveDeconstruction } from '../../../shared/records/deconstruction';
import { classes } from '../../kit/classes';
import { ProgressBar } from '../../kit/ProgressBar';
import { LANDING } from '../../shell/keptFocus';
import {
  filesOfVersion,
  isForcedRecord,
  recordStatusKind,
  recordVersionDir,
  shortTimeLabel,
  versionLabel,
} from '../model/artifacts';
import { coverageOf } from '../model/coverageTexts';
import { chapterRangeText } from '../model/numbers';
import type { DeconstructionRecord } from '../model/records';
import { selectRecord } from '../state/resultActions';
import { shownBook, useParts, useWorkbench } from '../state/workbench';
import { useClosedFolders } from './ArtifactTree';
import { ResultDetail } from './ResultDetail';
import { FORCED_HINT, STATUS } from './recordStatus';
import style from './results.module.css';
import { useActiveRuns } from './useActiveRuns';

/**
 * Keyed by the stage a run reports. A stage without an entry would be printed as the word
 * "undefined", so a new stage needs its label here.
 */
const STAGES = { l1: '逐章提取', l2: '整理成品', done: '已完成' };

/**
 * Scope and stage may be absent and their text is then left out, but the task id's cell stays,
 * empty, so that the row keeps its leading element.
 */
function ActiveRun({ run }: { readonly run: ActiveDeconstruction }) {
  const { scope, completedBatches, totalBatches, progress, stage } = run;
  return (
    <li className={style.row}>
      <b className="num">{run.taskId ?? ''}</b>
      <span>{scope && chapterRangeText(scope.from, scope.to)}</span>
      <span className={classes('fine', style.state, 'is-accent')}>进行中</span>
      <small className="num">
        {completedBatches}/{totalBatches} 批 · {progress}%{stage && ` · ${STAGES[stage]}`}
      </small>
      <ProgressBar label="拆解进度" percent={progress} className={style.bar} />
    </li>
  );
}

/**
 * Status, version and file count are worked out anew from the ledger, the files and the active
 * runs at each render. The whole list of the book's records comes along because versionLabel takes
 * it to name this one.
 */
function ResultRow({
  record,
  records,
  activeRuns,
  isLastRead,
}: {
  readonly record: DeconstructionRecord;
  readonly records: readonly DeconstructionRecord[];
  readonly isLastRead: boolean;
  readonly activeRuns: readonly ActiveDeconstruction[];
}) {
  const { ledger, files } = useParts('ledger', 'files');
  const kind = recordStatusKind(record, ledger, activeRuns);
  // Each status kind maps to a pair: the words shown and the class that colours them.
  const [text, tone] = STATUS[kind];
  const versionDir = recordVersionDir(record.id, ledger);
  // Zero covers three cases: no version folder, files not there yet, and a folder without files.
  // The row then omits the count and shows only the batches, so a missing list is not reported as
  // "0 份成品".
  const count = versionDir && files ? filesOfVersion(files, versionDir).length : 0;
  return (
    <li>
      <button
        type="button"
        className={style.row}
        title="查看这次拆解的详情"
        {...(isLastRead && LANDING)}
        onClick={() => selectRecord(record.id)}
      >
        <b className="num">{versionLabel(record, records, ledger)}</b>
        <span>
          第 {record.scope.start}–{record.scope.end} 章
          {isForcedRecord(record.id, ledger) && (
            <span className={classes('tag tag-warning', style.tag)} title={FORCED_HINT}>
              强制
            </span>
          )}
        </span>
        <span className={classes('fine', style.state, tone)}>{text}</span>
        <small className="num">
          {record.completedBatches}/{record.totalBatches} 批{count > 0 && ` · ${count} 份成品`}
        </small>
        <time className="fine num">{shortTimeLabel(record.createdAt)}</time>
        {kind === 'part' && (
          <small className="is-warning">
            <i className="dot" />
            有检查未通过
          </small>
        )}
      </button>
    </li>
  );
}

function ResultsList({
  records,
  lastReadId,
}: {
  readonly records: readonly DeconstructionRecord[];
  readonly lastReadId: string | null;
}) {
  const ledger = useWorkbench((state) => state.ledger);
  const activeRuns = useActiveRuns();
  const coverage = ledger && coverageOf(ledger);
  // With records a, b and c and an active run whose runId is b, only a and c stay here, and b is
  // drawn by ActiveRun. With no active runs, every() holds for each record and the whole list
  // passes.
  const ended = records.filter(({ id }) => activeRuns.every(({ runId }) => runId !== id));
  return (
    <>
      {coverage && (
        <p className={`fine ${style.note}`}>
          全书已拆 {coverage.coveredLabel} · 未拆 {coverage.uncoveredLabel}
        </p>
      )}
      {activeRuns.length > 0 && (
        <ul aria-label="运行中的拆解">
          {activeRuns.map((run) => (
            <ActiveRun key={run.runId} run={run} />
          ))}
        </ul>
      )}
      {ended.length > 0 && (
        <ul aria-label="拆解成果列表">
          {ended.map((record) => (
            <ResultRow
              key={record.id}
              record={record}
              records={records}
              activeRuns={activeRuns}
              isLastRead={record.id === lastReadId}
            />
          ))}
        </ul>
      )}
      {records.length === 0 && activeRuns.length === 0 && (
        <p className={style.none}>
          这本书还没有拆解：在中栏配置好范围后点开始拆解，成果会出现在这里。
        </p>
      )}
    </>
  );
}

export function ResultsPanel() {
  const book = useWorkbench(shownBook);
  const all = useWorkbench((state) => state.records);
  const selectedId = useWorkbench((state) => state.selectedRecordId);
  // What the author closes stays closed in the next result as well.
  const folding = useClosedFolders();
  // While no book is shown the comparison is with undefined, so records that carry a book id are
  // all left out and the count reads 0.
  const records = all.filter(({ bookId }) => bookId === book?.id);
  // The selected id is sought among this book's records only. An id that belongs to another book
  // finds nothing, and the list appears instead of a foreign detail.
  const selected = records.find(({ id }) => id === selectedId);
  // Remembers the last result that was opened, so that its row can carry LANDING once the list is
  // back. A ref does, since writing it must not cause another render.
  const lastReadId = useRef(selectedId);
  // Going back sets the selection to null, and ?? then keeps the earlier id: r2 selected, then
  // null, still leaves r2. It is written during render, before the list below reads it in the same
  // pass.
  lastReadId.current = selectedId ?? lastReadId.current;
  // The key on ResultDetail mounts it afresh for each record, so local state does not leak from
  // one result to the next. The folding state has to live up here for that reason: kept inside the
  // detail, it would be lost at every change of record.
  return (
    <aside className={style.outcome} aria-label={`${book?.title ?? '参考书'}的拆解成果`}>
      <div className={`row-flex ${style.head}`}>
        <h2>拆解成果</h2>
        <span className="faint">{records.length} 次</span>
        <span className="grow" />
        {selected && (
          <button
            type="button"
            className="more"
            aria-label="返回拆解成果列表"
            onClick={() => selectRecord(null)}
          >
            返回列表
          </button>
        )}
      </div>
      {selected ? (
        <ResultDetail key={selected.id} record={selected} folding={folding} />
      ) : (
        <ResultsList records={records} lastReadId={lastReadId.current} />
      )}
    </aside>
  );
}
