import { RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { RewardTask, RewardTaskList } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Spinner } from '../../kit/Icon';
import { track } from '../../stores/analytics';
import { errorText } from '../../stores/errorText';
import { useSettingsStore } from '../../stores/settingsStore';
import { toast } from '../../stores/toastStore';
import { FeaturedTaskCard, RewardTaskCard } from './RewardTaskCard';
import { featuredNote, featuredTasks, groupedTasks } from './rewardTexts';
import styles from './tasks.module.css';
import { WecomJoinDialog } from './WecomJoinDialog';

const UNREADABLE = '无法读取任务状态';

function useRewardTasks(onBalanceChanged: () => void) {
  const [list, setList] = useState<RewardTaskList>();
  const [error, setError] = useState('');
  const [reading, setReading] = useState<'full' | 'silent' | null>('full');
  const lastReading = useRef(0);
  const isReported = useRef(false);

  const read = useCallback(
    async (kind: 'full' | 'silent') => {
      lastReading.current += 1;
      const reading = lastReading.current;
      // What begins behind the spinner ends it, too.
      setReading((current) => (current === 'full' ? current : kind));
      const answer = await bridge
        .getRewardTasks()
        .catch((failure) => errorText(failure, UNREADABLE));
      if (reading !== lastReading.current) return;
      setReading(null);
      if (typeof answer === 'string') return setError(answer);
      setList(answer);
      setError('');
      // What was reached meanwhile has been paid out with this reading.
      onBalanceChanged();
      if (!isReported.current) track('credit_center_viewed', { source: 'desktop', tab: 'tasks' });
      isReported.current = true;
    },
    [onBalanceChanged],
  );

  useEffect(() => {
    void read('full');
    // The author may come back from the page on which a task is done.
    const readAgain = () => void read('silent');
    window.addEventListener('focus', readAgain);
    return () => {
      window.removeEventListener('focus', readAgain);
      lastReading.current += 1;
    };
  }, [read]);
  return { list, error, reading, read };
}

/** What an author can do for more credits. The service checks it, and grants them by itself. */
export function RewardTasksPanel({
  failureAbove,
  onBalanceChanged,
  onRetry,
}: {
  /** What the dialog says already; it need not be said twice. */
  readonly failureAbove: string;
  readonly onBalanceChanged: () => void;
  /** Reads everything anew. */
  readonly onRetry: () => void;
}) {
  const { list, error, reading, read } = useRewardTasks(onBalanceChanged);
  const [busyKey, setBusyKey] = useState<string>();
  const [isJoining, setIsJoining] = useState(false);

  const run = async (task: RewardTask) => {
    track('credit_task_clicked', {
      taskKey: task.key,
      taskType: task.group,
      points: task.points,
    });
    setBusyKey(task.key);
    try {
      if (task.action === 'invite') useSettingsStore.getState().showInvitation('payment_dialog');
      if (task.action === 'wecom') setIsJoining(true);
      if (task.action === 'signing') await bridge.openSigningClaim();
      if (task.action === 'profile') await bridge.openAccountManagement();
      if (task.action === 'download') await read('silent');
    } catch (failure) {
      toast.error(errorText(failure, '操作失败'));
    } finally {
      setBusyKey(undefined);
    }
  };

  if (reading === 'full') {
    return (
      <p className={classes('empty', styles.reading)} role="status">
        <span>
          <Spinner /> 正在读取任务
        </span>
      </p>
    );
  }
  if (error) {
    return (
      <div className="empty">
        <p role="alert">{error === failureAbove ? UNREADABLE : error}</p>
        <Button isSmall onClick={onRetry}>
          重试
        </Button>
      </div>
    );
  }
  if (!list) return null;
  const propsOf = (task: RewardTask) => ({ task, isBusy: busyKey === task.key, onAction: run });
  return (
    <>
      <div className={`fine apart ${styles.note}`}>
        <p>做任务补充算力，奖励由服务端校验后自动发放。</p>
        <Button
          tone="quiet"
          isSmall
          icon={RefreshCw}
          isBusy={reading === 'silent'}
          disabled={reading === 'silent'}
          onClick={() => void read('silent')}
        >
          刷新
        </Button>
      </div>
      <div className={styles.bigs}>
        {featuredTasks(list.tasks).map((task) => (
          <FeaturedTaskCard key={task.key} note={featuredNote(task, list)} {...propsOf(task)} />
        ))}
      </div>
      {groupedTasks(list.tasks).map((group) => (
        <section key={group.key} className={styles.tasks}>
          <h3>
            {group.title}
            <span className={classes('num', 'faint')}>
              {group.claimed} / {group.tasks.length} 已完成
            </span>
          </h3>
          <ul>
            {group.tasks.map((task) => (
              <RewardTaskCard key={task.key} {...propsOf(task)} />
            ))}
          </ul>
        </section>
      ))}
      <WecomJoinDialog
        open={isJoining}
        onOpenChange={setIsJoining}
        points={list.tasks.find(({ key }) => key === 'wecom_join')?.points ?? 0}
      />
    </>
  );
}
