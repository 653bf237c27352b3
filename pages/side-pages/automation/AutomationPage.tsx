import { CalendarClock, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { AutomationSchedule } from '../../../shared/records/automation';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { FormError } from '../../kit/FormError';
import { Icon, Spinner } from '../../kit/Icon';
import { PageTitle } from '../../kit/PageTitle';
import { Section } from '../../kit/Section';
import { WorkspacePageLayout } from '../../shell/WorkspacePageLayout';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import style from './automation.module.css';
import { type ScheduleDraft, ScheduleForm, timeText } from './ScheduleForm';
import { useLocalProjects } from './useLocalProjects';

const TELLING =
  '每天到点，在指定对话里发起一轮写作任务。规则保存在这台电脑，客户端需要保持运行并登录；任务失败一次就停用，处理完可重新启用。';
const BEGINNING =
  '到点把一句指令发进对话，比如「接着昨天的剧情写第三章，2000 字」。同一条规则每天只触发一次，失败会自动停用，处理完可以重新启用。';

/** The rules as the host holds them; nothing until it has answered. */
function useSchedules() {
  const [schedules, setSchedules] = useState<readonly AutomationSchedule[]>();
  const [error, setError] = useState('');
  const refreshAllConversations = useConversationStore((store) => store.refreshAllConversations);
  const load = async () => {
    setError('');
    try {
      setSchedules(await bridge.listAutomationSchedules());
    } catch (reason) {
      setSchedules([]);
      setError(errorText(reason, '读取失败，请稍后重试'));
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, and after each change of the author's.
  useEffect(() => {
    void load();
    void refreshAllConversations().catch(() => {});
    // A run that ends may have switched its rule off.
    return bridge.onConversationQueueChange(() => void load());
  }, []);
  return { schedules, error, setError, load };
}

/** Where a rule sends its instruction, with a word for what has gone. */
function useTarget({ projectId, conversationId }: AutomationSchedule): string {
  const project = useConversationStore(({ projects }) => projects).find(
    ({ id }) => id === projectId,
  );
  const conversations = useConversationStore((store) => store.projectConversations[projectId]);
  const conversation = conversations?.find(({ id }) => id === conversationId);
  return `${project?.name ?? '项目已删除'} / ${conversation?.title ?? '对话已删除'}`;
}

function stateOf({ enabled, disabledReason, lastFiredOn }: AutomationSchedule): string {
  if (!enabled) return `已停用 · ${disabledReason || '手动停用'}`;
  return lastFiredOn ? `已启用 · 最近触发 ${lastFiredOn}` : '已启用';
}

function ScheduleRow({
  schedule,
  onSwitch,
  onEdit,
  onDelete,
}: {
  readonly schedule: AutomationSchedule;
  readonly onSwitch: () => void;
  readonly onEdit: () => void;
  readonly onDelete: () => void;
}) {
  const { name, enabled, disabledReason } = schedule;
  const target = useTarget(schedule);
  return (
    <li className={classes(style.rule, !enabled && style.isOff)} aria-label={name}>
      <time className="num">{timeText(schedule)}</time>
      <div className="grow">
        <b>{name}</b>
        <p className="fine">{target}</p>
      </div>
      <p className={classes('fine', style.state, disabledReason && 'is-warning')}>
        {stateOf(schedule)}
      </p>
      <span className={style.acts}>
        <Button isSmall tone="quiet" onClick={onSwitch}>
          {enabled ? '停用' : '重新启用'}
        </Button>
        <Button isSmall tone="quiet" onClick={onEdit}>
          编辑
        </Button>
        <Button isSmall tone="quiet" onClick={onDelete}>
          删除
        </Button>
      </span>
    </li>
  );
}

/** The instructions that the author wants to have sent every day. */
export function AutomationPage() {
  const { schedules, error, setError, load } = useSchedules();
  const [draft, setDraft] = useState<ScheduleDraft | null>(null);
  const projects = useLocalProjects();
  const ask = useConversationStore((store) => store.ask);

  const create = () => {
    const [first] = projects;
    if (!first) {
      setError('请先创建一个项目，再建自动化规则。');
      return;
    }
    setDraft({ name: '', projectId: first.id, conversationId: '', time: '09:00', instruction: '' });
  };
  const toggle = async ({ id, enabled }: AutomationSchedule) => {
    try {
      await bridge.updateAutomationSchedule(id, { enabled: !enabled });
      await load();
    } catch (reason) {
      setError(errorText(reason, '操作失败，请稍后重试'));
    }
  };
  const remove = ({ id, name }: AutomationSchedule) =>
    ask({
      kind: 'confirm',
      title: `删除「${name}」？`,
      description: '删除后不再按点触发，已经发起的任务保留在对话里。',
      confirmText: '删除',
      destructive: true,
      onConfirm: async () => {
        await bridge.deleteAutomationSchedule(id);
        await load();
      },
    });

  return (
    <WorkspacePageLayout
      title="自动化"
      actions={
        <Button isSmall icon={Plus} onClick={create}>
          新建自动化
        </Button>
      }
    >
      <div className="page">
        <div className={classes('page-column', style.page)}>
          <PageTitle title="自动化" telling={TELLING} />
          <FormError>{error}</FormError>
          {!schedules && (
            <p className="empty page-empty" role="status">
              <Spinner />
              正在读取自动化规则…
            </p>
          )}
          {schedules?.length === 0 && (
            <div className="empty page-empty">
              <Icon of={CalendarClock} size={24} />
              <p>
                <b>还没有自动化规则</b>
                {BEGINNING}
              </p>
              <Button tone="primary" onClick={create}>
                新建自动化
              </Button>
            </div>
          )}
          {schedules && schedules.length > 0 && (
            <Section
              title="已配置"
              sub="到点把指令作为一条消息发进所选对话。"
              beside={<span className="faint end">{schedules.length} 条</span>}
            >
              <ul>
                {schedules.map((schedule) => (
                  <ScheduleRow
                    key={schedule.id}
                    schedule={schedule}
                    onSwitch={() => void toggle(schedule)}
                    onEdit={() => setDraft({ ...schedule, time: timeText(schedule) })}
                    onDelete={() => remove(schedule)}
                  />
                ))}
              </ul>
            </Section>
          )}
        </div>
      </div>
      {draft && (
        <ScheduleForm
          initial={draft}
          onClose={() => setDraft(null)}
          onSaved={() => {
            setDraft(null);
            void load();
          }}
        />
      )}
    </WorkspacePageLayout>
  );
}
