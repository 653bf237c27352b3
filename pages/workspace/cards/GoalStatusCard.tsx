import { useEffect, useState } from 'react';
import { agreesTo, isGoOn } from '../../../shared/goalCommand';
import type { GoalStatus, GoalSummary } from '../../../shared/records/goal';
import type { AgentRunInput } from '../../../shared/records/run';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { FormError } from '../../kit/FormError';
import { ProgressBar } from '../../kit/ProgressBar';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import style from './GoalStatusCard.module.css';

const CHANGED = '目标状态已变化，请刷新后重试。';

interface Standing {
  readonly title: string;
  readonly text: string;
  /** The one step that the author is asked for. */
  readonly next: '开始执行' | '继续' | '确认完成';
}

const UNFINISHED = '目标还没跑完。点「继续」接着往下推，或点「终止」结束这个目标。';
const unfinished = (title: string): Standing => ({ title, text: UNFINISHED, next: '继续' });

/** A goal that is still being settled speaks through the conversation alone. */
const standings: Partial<Record<GoalStatus, Standing>> = {
  awaiting_spec_confirmation: {
    title: '目标规格书已就绪',
    text: '验收脚本已写好。开始执行后，宿主要一轮轮跑到完成；要改就直接说要改哪里。',
    next: '开始执行',
  },
  paused: unfinished('目标已暂停'),
  awaiting_confirmation: unfinished('目标停在等确认'),
  executing: unfinished('目标执行中'),
};

const JUDGED: Standing = {
  title: '目标已判定完成',
  text: '验收脚本已判定完成。点「确认完成」结束目标；还要改就直接说要改哪里。',
  next: '确认完成',
};

const standingOf = ({ status, completionPending }: GoalSummary): Standing | undefined =>
  status === 'awaiting_confirmation' && completionPending ? JUDGED : standings[status];

const numberIn = (metrics: GoalSummary['metrics'], name: string): number => {
  const value = metrics?.[name];
  return typeof value === 'number' ? value : 0;
};

/** The conversation's goal, read anew whenever files may be other; none while it is unknown. */
function useGoal(projectId: string, conversationId: string) {
  const refreshToken = useWorkspaceStore(({ fileTreeRefreshToken }) => fileTreeRefreshToken);
  const description = useWorkspaceStore(
    ({ selectedFile }) => selectedFile?.path.startsWith('目标/') && selectedFile.content,
  );
  const [goal, setGoal] = useState<GoalSummary | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: these say that its files may be other.
  useEffect(() => {
    let isWanted = true;
    bridge.getActiveGoal(projectId, conversationId).then(
      (found) => isWanted && setGoal(found),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [projectId, conversationId, refreshToken, description]);
  return [goal, setGoal] as const;
}

const isForGoal = ({ instruction }: AgentRunInput) =>
  isGoOn(instruction) || agreesTo.begin(instruction);

/** With its goal, the word that was to let it go on has nothing left to do. */
async function forgetGoOn(projectId: string, conversationId: string): Promise<void> {
  const { messageQueue, updateMessageQueue } = useConversationStore.getState();
  for (const { id, status, input } of messageQueue.messages) {
    const isHere = input.projectId === projectId && input.conversationId === conversationId;
    if (isHere && status === 'interrupted' && isForGoal(input)) {
      await updateMessageQueue({ type: 'remove', id });
    }
  }
}

/** Where the goal of a resting conversation stands, and what its author can do about it. */
export function GoalStatusCard({
  projectId,
  conversationId,
}: {
  readonly projectId: string;
  readonly conversationId: string;
}) {
  const [goal, setGoal] = useGoal(projectId, conversationId);
  const [isHidden, setIsHidden] = useState(false);
  const [isEnding, setIsEnding] = useState(false);
  const [error, setError] = useState('');
  const handleSubmit = useConversationStore((store) => store.handleSubmit);
  const cancelGeneration = useConversationStore((store) => store.cancelGeneration);
  const readThreadAgain = useConversationStore((store) => store.readThreadAgain);
  const standing = goal && standingOf(goal);
  if (!goal || !standing || isHidden) return null;

  const settle = async (
    operation: 'cancelGoal' | 'completeGoal',
    failure: string,
    after = () => {},
  ) => {
    setIsHidden(true);
    setError('');
    try {
      if (!(await bridge[operation](projectId, conversationId))) throw new Error(CHANGED);
      after();
      setGoal(null);
      await forgetGoOn(projectId, conversationId);
      await readThreadAgain(projectId, conversationId);
    } catch (reason) {
      setError(errorText(reason, failure));
    } finally {
      setIsHidden(false);
    }
  };
  const goOn = async () => {
    setIsHidden(true);
    if (!(await handleSubmit(undefined, '/goal'))) setIsHidden(false);
  };
  const complete = () => settle('completeGoal', '确认完成失败，请重试。');
  const [chapters, total] = ['chapters', 'total'].map((name) => numberIn(goal.metrics, name));
  const share = total ? Math.min(1, (chapters ?? 0) / total) : undefined;
  return (
    <section className={classes('card goal', style.card)} aria-label={standing.title}>
      {share !== undefined && (
        <ProgressBar label="目标进度" percent={share * 100} className={style.progress} />
      )}
      <h3>
        {standing.title}
        {share !== undefined && (
          <span className="num">
            已写 {chapters}/{total}
          </span>
        )}
      </h3>
      <p>{standing.text}</p>
      <FormError>{error}</FormError>
      <div className="goal-acts">
        {isEnding ? (
          <>
            <Button isSmall onClick={() => setIsEnding(false)}>
              返回
            </Button>
            <Button
              isSmall
              tone="danger"
              onClick={({ detail }) => {
                // The second click of a double one, which was meant for the button before this.
                if (detail > 1) return;
                void settle('cancelGoal', '终止失败，请重试。', cancelGeneration);
              }}
            >
              确认终止
            </Button>
          </>
        ) : (
          <>
            {standing.next === '开始执行' && (
              <Button isSmall tone="quiet" onClick={() => setIsHidden(true)}>
                我要改
              </Button>
            )}
            <Button
              isSmall
              aria-label="终止目标"
              onClick={() => {
                setError('');
                setIsEnding(true);
              }}
            >
              终止
            </Button>
            <Button
              isSmall
              tone="primary"
              onClick={() => void (standing.next === '确认完成' ? complete() : goOn())}
            >
              {standing.next}
            </Button>
          </>
        )}
      </div>
    </section>
  );
}
