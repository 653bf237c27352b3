import { useCallback, useEffect, useRef, useState } from 'react';
import { grouped } from '../../../shared/numbers';
import { Button } from '../../kit/Button';
import { Select } from '../../kit/Choice';
import { classes } from '../../kit/classes';
import { Spinner } from '../../kit/Icon';
import { errorText } from '../../stores/errorText';
import { Hint } from './Hint';
import { LedgerEntryCell, RunMessageCell } from './LedgerCells';
import {
  amountOf,
  formatAmount,
  formatLedgerTime,
  type LedgerFilter,
  type LedgerRow,
  readOn,
  timeOf,
  UNREAD_LEDGER,
} from './ledger';
import styles from './ledger.module.css';

const FILTERS = [
  { value: 'all', label: '全部' },
  { value: 'income', label: '新增' },
  { value: 'expense', label: '消耗' },
] as const;

const NO_BALANCE = '由于可能存在多个同时进行的对话，单次对话后的余额信息暂不予展示';

function useLedger(filter: LedgerFilter) {
  const [ledger, setLedger] = useState(UNREAD_LEDGER);
  const [isReading, setIsReading] = useState(true);
  const [error, setError] = useState('');
  const lastReading = useRef(0);
  const read = useCallback(
    async (from: typeof UNREAD_LEDGER) => {
      lastReading.current += 1;
      const reading = lastReading.current;
      setLedger(from);
      setIsReading(true);
      setError('');
      const answer = await readOn(from, filter).catch((failure) =>
        errorText(failure, '无法读取算力明细'),
      );
      if (reading !== lastReading.current) return;
      setIsReading(false);
      if (typeof answer === 'string') setError(answer);
      else setLedger(answer);
    },
    [filter],
  );
  const restart = useCallback(() => void read(UNREAD_LEDGER), [read]);
  useEffect(() => {
    restart();
    return () => {
      lastReading.current += 1;
    };
  }, [restart]);
  return { ledger, isReading, error, restart, readMore: () => void read(ledger) };
}

function Row({ row }: { readonly row: LedgerRow }) {
  const time = timeOf(row);
  const amount = amountOf(row);
  return (
    <tr>
      <td>
        <time className="fine num" dateTime={time}>
          {formatLedgerTime(time)}
        </time>
      </td>
      <td>
        {row.kind === 'run' ? (
          <RunMessageCell entry={row.entry} />
        ) : (
          <LedgerEntryCell entry={row.entry} />
        )}
      </td>
      <td className={classes('num', amount > 0 && styles.income)}>{formatAmount(amount)}</td>
      {row.kind === 'run' ? (
        <td className="faint" title="Run 聚合记录不展示余额">
          —
        </td>
      ) : (
        <td className="num faint">{grouped(row.entry.balanceAfter)}</td>
      )}
    </tr>
  );
}

const Rows = ({ rows }: { readonly rows: readonly LedgerRow[] }) => (
  <table className={styles.ledger} aria-label="算力明细">
    <thead>
      <tr>
        <th>时间</th>
        <th>项目</th>
        <th>算力</th>
        <th>
          余额
          <Hint label="查看余额说明" text={NO_BALANCE} />
        </th>
      </tr>
    </thead>
    <tbody>
      {rows.map((row) => (
        <Row key={row.key} row={row} />
      ))}
    </tbody>
  </table>
);

/** How the balance changed: what was granted and booked, and what each run cost. */
export function CreditLedgerPanel() {
  const [filter, setFilter] = useState<LedgerFilter>('all');
  const { ledger, isReading, error, restart, readMore } = useLedger(filter);
  const { rows, hasMoreEntries, hasMoreRuns } = ledger;
  return (
    <>
      <div className={`row-flex ${styles.filter}`}>
        <span className="faint">分类</span>
        <Select label="分类" value={filter} onChange={setFilter} options={FILTERS} />
      </div>
      {rows.length > 0 && <Rows rows={rows} />}
      {rows.length === 0 && (
        <div className={classes('empty', styles.empty)}>
          {isReading && (
            <p role="status">
              <Spinner /> 正在加载算力明细
            </p>
          )}
          {!isReading && error && (
            <>
              <p className="is-danger" role="alert">
                {error}
              </p>
              <Button isSmall onClick={restart}>
                重新加载
              </Button>
            </>
          )}
          {!isReading && !error && (
            <p>
              <b>暂无相关算力变化</b>
              切换其他分类，或稍后再来查看。
            </p>
          )}
        </div>
      )}
      {rows.length > 0 && error && (
        <p className={styles.failure} role="alert">
          {error}
        </p>
      )}
      {rows.length > 0 && (hasMoreEntries || hasMoreRuns) && (
        <Button
          isSmall
          className={styles.more}
          isBusy={isReading}
          // Not disabled, which would cost it the focus: whoever reads by keyboard presses it again.
          aria-disabled={isReading}
          onClick={() => !isReading && readMore()}
        >
          加载更多
        </Button>
      )}
    </>
  );
}
