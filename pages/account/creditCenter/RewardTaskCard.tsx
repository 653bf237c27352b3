import { Check } from 'lucide-react';
import { grouped } from '../../../shared/numbers';
import type { RewardTask } from '../../../shared/records/credits';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { ProgressBar } from '../../kit/ProgressBar';
import { Hint } from './Hint';
import { percentOf, statusLabel } from './rewardTexts';
import styles from './tasks.module.css';

interface TaskProps {
  readonly task: RewardTask;
  readonly isBusy: boolean;
  readonly onAction: (task: RewardTask) => void;
}

function TaskButton({ task, isBusy, onAction }: TaskProps) {
  if (task.status === 'claimed') {
    return (
      <Button isSmall icon={Check} disabled>
        已完成
      </Button>
    );
  }
  const isAvailable = task.status === 'available';
  return (
    <Button
      isSmall
      isBusy={isBusy}
      disabled={!isAvailable || isBusy}
      onClick={() => onAction(task)}
    >
      {isAvailable && task.action === 'download' ? '刷新进度' : task.cta}
    </Button>
  );
}

const Title = ({ task: { title, description } }: Pick<TaskProps, 'task'>) => (
  <>
    {title}
    <Hint label={`${title}说明`} text={description} />
  </>
);

function Progress({ task: { title, progress } }: Pick<TaskProps, 'task'>) {
  if (!progress) return <span />;
  return (
    <span className={classes('row-flex fine', styles.progress, 'num')}>
      <ProgressBar label={`${title}进度`} percent={percentOf(progress)} />
      {grouped(progress.current)} / {grouped(progress.target)}
    </span>
  );
}

export function FeaturedTaskCard({ note, ...props }: TaskProps & { readonly note: string }) {
  const { task } = props;
  return (
    <article className={classes('card', styles.big, task.status === 'claimed' && styles.isClaimed)}>
      <h3>
        <Title task={task} />
      </h3>
      <p>{note}</p>
      {task.progress && <Progress task={task} />}
      <footer>
        <b className="num">
          +{grouped(task.points)}
          <span>算力</span>
        </b>
        <span className="faint">{statusLabel(task)}</span>
        <TaskButton {...props} />
      </footer>
    </article>
  );
}

export function RewardTaskCard(props: TaskProps) {
  const { task } = props;
  return (
    <li className={styles.task}>
      <span className={styles.name}>
        <Title task={task} />
      </span>
      <Progress task={task} />
      <b className="num">+{grouped(task.points)}</b>
      <span className="faint">{statusLabel(task)}</span>
      <TaskButton {...props} />
    </li>
  );
}
