/*
 * Reports what an inspection or cleaning of a book's source texts has found, and starts either
 * one. The store's sourceAction carries the busy state, the inspection and the error;
 * summarizeCleaning joins that inspection with the cleaning saved on the book. If existing results
 * block a cleaning, a button to delete them is offered.
 */
import { ScanText } from 'lucide-react';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon, Spinner } from '../../kit/Icon';
import { ProgressBar } from '../../kit/ProgressBar';
import { summarizeCleaning } from '../model/cleaningTexts';
import type { ReferenceBook } from '../model/records';
import { askDeleteBlockingRuns } from '../state/resultActions';
import { cleanSource, inspectSource } from '../state/volumeActions';
import { useWorkbench } from '../state/workbench';
import style from './sourceCheck.module.css';

/**
 * Both tables are keyed by the busy value, so a further kind of action needs an entry in each.
 */
const BUSY = { inspect: '正在检测源文本…', clean: '正在清洗并重新分章…' };
const BUSY_BARS = { inspect: '源体检进行中', clean: '源清洗进行中' };
/**
 * Recognises the error by its wording, such as "已经有 3 次拆解成品". If the message is reworded, this
 * pattern must follow, or the delete button no longer appears.
 */
const HAS_RESULTS = /已经有 \d+ 次拆解成品/;

/**
 * Applied wins over inspected, since a cleaned text makes the advice before cleaning pointless.
 */
function noteOf(applied: boolean, inspected: boolean): string {
  if (applied) return '已按清洗后的文本重新分章。';
  return inspected
    ? '只做轻量清理，不改正文用词；清洗只改这本书保存的副本。'
    : '检测不会改动任何东西；清洗只改这本书保存的副本。';
}

/** What a site has left in the texts, and the way to be rid of it. */
export function SourceCheck({ book }: { readonly book: ReferenceBook }) {
  // The store holds a single action. One that belongs to another book is ignored, so its spinner
  // and error do not show here.
  const action = useWorkbench(({ sourceAction }) =>
    sourceAction?.bookId === book.id ? sourceAction : undefined,
  );
  const finishedRuns = useWorkbench(
    ({ ledger }) =>
      ledger?.deconstruction.runs.filter(({ phase }) => phase === 'completed').length ?? 0,
  );
  const cleaning = summarizeCleaning(book.cleaning, action?.inspection);
  const busy = action?.busy;
  // Both conditions are needed: the error alone could yield a button offering to delete 0 records.
  // The number on the button comes from the ledger, not from the message.
  const isBlocked = HAS_RESULTS.test(action?.error ?? '') && finishedRuns > 0;
  // While either action is busy both buttons are disabled, so the second cannot be started from
  // here on top of the first.
  return (
    <div className={classes(style.check, cleaning.needsAction && style.isOffered)} role="status">
      {busy ? <Spinner size={16} /> : <Icon of={ScanText} />}
      <p>{busy ? BUSY[busy] : `${cleaning.title} · ${cleaning.headline}`}</p>
      {busy && <ProgressBar label={BUSY_BARS[busy]} className={style.bar} />}
      {cleaning.breakdown.length > 0 && <p className="muted">{cleaning.breakdown.join('　')}</p>}
      {action?.error && (
        <p className="is-danger" role="alert">
          {action.error}
        </p>
      )}
      {isBlocked && (
        <p>
          <Button tone="danger" isSmall onClick={() => askDeleteBlockingRuns(book)}>
            删除这 {finishedRuns} 次拆解记录
          </Button>
        </p>
      )}
      <small>{noteOf(cleaning.applied, cleaning.inspected)}</small>
      <span className={style.acts}>
        <button type="button" disabled={busy !== undefined} onClick={() => inspectSource(book)}>
          检测源文本
        </button>
        <button type="button" disabled={busy !== undefined} onClick={() => cleanSource(book)}>
          清洗源文本
        </button>
      </span>
    </div>
  );
}
