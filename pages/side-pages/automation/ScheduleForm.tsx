import { type FormEvent, useId, useState } from 'react';
import { twoDigits } from '../../../shared/numbers';
import type { AutomationInput } from '../../../shared/records/automation';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { Select } from '../../kit/Choice';
import { classes } from '../../kit/classes';
import { Dialog } from '../../kit/Dialog';
import { Field } from '../../kit/Field';
import { FormError } from '../../kit/FormError';
import { track } from '../../stores/analytics';
import { useConversationStore } from '../../stores/conversationStore';
import { useOneAction } from '../../stores/useOneAction';
import style from './automation.module.css';
import { useLocalProjects } from './useLocalProjects';

/** A rule as the author fills it in; a new one has no id yet. */
export interface ScheduleDraft extends Omit<AutomationInput, 'hour' | 'minute'> {
  readonly id?: string;
  /** As the field writes it, such as 09:00. */
  readonly time: string;
}

export const timeText = ({ hour, minute }: Pick<AutomationInput, 'hour' | 'minute'>): string =>
  `${twoDigits(hour)}:${twoDigits(minute)}`;

/** Chinese input methods write the wide one. */
const TIME_COLON = /[:：]/;

/** What the draft means, or what it still lacks. */
export function readDraft({
  name,
  projectId,
  conversationId,
  time,
  instruction,
}: ScheduleDraft): AutomationInput | string {
  const [hour = Number.NaN, minute = Number.NaN] = time.split(TIME_COLON).map(Number);
  if (!name.trim()) return '填写任务名称';
  if (!projectId || !conversationId) return '选择项目和对话';
  if (!time || !Number.isInteger(hour) || !Number.isInteger(minute)) return '选择触发时间';
  if (!instruction.trim()) return '填写你希望 inkloom 做什么';
  return {
    name: name.trim(),
    projectId,
    conversationId,
    instruction: instruction.trim(),
    hour,
    minute,
  };
}

export function ScheduleForm({
  initial,
  onClose,
  onSaved,
}: {
  readonly initial: ScheduleDraft;
  readonly onClose: () => void;
  readonly onSaved: () => void;
}) {
  const [given, setGiven] = useState(initial);
  const { isBusy: isSaving, error, act } = useOneAction();
  const ids = useId();
  const projects = useLocalProjects();
  const conversations =
    useConversationStore((store) => store.projectConversations[given.projectId]) ?? [];
  const isOffered = conversations.some(({ id }) => id === given.conversationId);
  const draft = {
    ...given,
    conversationId: isOffered ? given.conversationId : (conversations[0]?.id ?? ''),
  };
  // As long as the conversations are not known, a rule keeps its own.
  const settled = conversations.length > 0 ? draft : given;
  const change = (fields: Partial<ScheduleDraft>) => setGiven({ ...settled, ...fields });

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (isSaving) return;
    const isSaved = await act(async () => {
      const input = readDraft(draft);
      if (typeof input === 'string') throw new Error(input);
      if (draft.id) return bridge.updateAutomationSchedule(draft.id, input);
      await bridge.createAutomationSchedule(input);
      track('writing_schedule_created', { platform: 'desktop' });
    }, '保存失败，请稍后重试');
    if (isSaved) onSaved();
  };

  return (
    <Dialog
      open
      onOpenChange={(isOpen) => !isOpen && onClose()}
      // A slip of the mouse must not cost what was written.
      isBlocking={isSaving || given !== initial}
      width={480}
      title={draft.id ? '编辑自动化' : '新建自动化'}
      description="到点后，这段指令会作为一条消息发进所选对话，并开始一轮写作任务。"
      footer={
        <>
          <Button onClick={onClose} disabled={isSaving}>
            取消
          </Button>
          <Button
            type="submit"
            form={ids}
            tone="primary"
            disabled={isSaving || !draft.name.trim()}
            isBusy={isSaving}
          >
            {isSaving ? '正在保存…' : '保存'}
          </Button>
        </>
      }
    >
      <form id={ids} className={style.form} onSubmit={save}>
        <Field
          className={style.wide}
          label="任务名称"
          required
          maxLength={40}
          placeholder="例如：番茄日更 3 章"
          value={draft.name}
          onChange={(event) => change({ name: event.target.value })}
        />
        <div className="form-row">
          <span className="form-label">项目</span>
          <Select
            label="项目"
            value={draft.projectId}
            onChange={(projectId) => setGiven({ ...draft, projectId, conversationId: '' })}
            options={projects.map(({ id, name }) => ({ value: id, label: name }))}
          />
        </div>
        <div className="form-row">
          <span className="form-label">对话</span>
          {conversations.length > 0 ? (
            <Select
              label="对话"
              value={draft.conversationId}
              onChange={(conversationId) => change({ conversationId })}
              options={conversations.map(({ id, title }) => ({ value: id, label: title }))}
            />
          ) : (
            <p className="faint">这个项目还没有对话，请先在其中开始一个。</p>
          )}
        </div>
        <Field
          className="num"
          label="每天触发时间"
          required
          pattern="([01]?[0-9]|2[0-3])[:：][0-5][0-9]"
          title="24 小时制，例如 09:00"
          placeholder="09:00"
          value={draft.time}
          onChange={(event) => change({ time: event.target.value })}
        />
        <label className={classes('form-row', style.wide)}>
          <span className="form-label">你希望 inkloom 做什么</span>
          <textarea
            className="textarea"
            required
            maxLength={8000}
            placeholder="例如：读最近三章与章纲，续写下一章，2200-2800 字。"
            value={draft.instruction}
            onChange={(event) => change({ instruction: event.target.value })}
          />
        </label>
        <FormError className={style.wide}>{error}</FormError>
      </form>
    </Dialog>
  );
}
