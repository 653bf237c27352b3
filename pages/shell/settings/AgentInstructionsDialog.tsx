import { useCallback, useEffect, useState } from 'react';
import type { AgentInstructions } from '../../../shared/records/agentRuntime';
import { bridge } from '../../bridge/bridge';
import { openOutside } from '../../bridge/siteAddress';
import { Button } from '../../kit/Button';
import { Dialog, type Opening } from '../../kit/Dialog';
import { toast } from '../../stores/toastStore';
import styles from './settings.module.css';
import { useLatestWork } from './useLatestWork';
import { WorkMessage, type WorkOutcome } from './WorkMessage';

const MAX_BYTES = 64_000;
const GUIDE = 'https://agents.md/';

export const agentInstructionSizeError = (text: string): string =>
  new TextEncoder().encode(text).length > MAX_BYTES ? '指令内容超过大小限制。' : '';

function checkSize(text: string): WorkOutcome {
  const error = agentInstructionSizeError(text);
  return error ? { tone: 'danger', text: error } : { tone: 'success', text: 'JSON 校验通过。' };
}

/** What the author tells the agent in every turn, on this machine. */
export function AgentInstructionsEditor({ open, onOpenChange }: Opening) {
  const [record, setRecord] = useState<AgentInstructions>();
  const [text, setText] = useState('');
  const { busy, outcome, setOutcome, work, drop } = useLatestWork<'loading' | 'saving'>();
  const isBusy = busy !== undefined;

  const take = useCallback((answer: AgentInstructions) => {
    setRecord(answer);
    setText(answer.content);
  }, []);

  useEffect(() => {
    if (!open) return;
    void work('loading', bridge.getOpenClawAgentsConfigOverride, take);
    return drop;
  }, [open, work, take, drop]);

  const change = (call: () => Promise<AgentInstructions>, done: string, notice: string) =>
    work(
      'saving',
      async () => {
        const answer = await call();
        // Also to an author who has closed the dialog meanwhile.
        toast.success(`${notice}：${answer.configPath}`);
        return answer;
      },
      (answer) => {
        take(answer);
        setOutcome({ tone: 'success', text: done });
      },
    );

  const save = async () => {
    const sizeError = agentInstructionSizeError(text);
    if (sizeError) {
      setOutcome({ tone: 'danger', text: sizeError });
      return;
    }
    await change(
      () => bridge.saveOpenClawAgentsConfigOverride(text),
      '已保存。下一次 Agent 运行会使用这些指令。',
      'Codex AGENTS.md已保存',
    );
  };

  const reset = () =>
    change(
      bridge.resetOpenClawAgentsConfigOverride,
      '已移除自定义配置，当前显示推荐模板。',
      'Codex 自定义指令已移除',
    );

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title="Codex AGENTS.md"
      description="保存为本机指令，下一次 Codex 运行时生效。"
      width={640}
      // A slip of the mouse must not cost what was written.
      isBlocking={record !== undefined && text !== record.content}
      footer={
        <>
          <Button disabled={isBusy} onClick={() => onOpenChange(false)}>
            取消
          </Button>
          <Button tone="primary" disabled={isBusy} onClick={() => void save()}>
            保存
          </Button>
        </>
      }
    >
      <div className="stack">
        <dl className={styles.facts}>
          <dt>Profile：</dt>
          <dd>{record?.profile ?? '...'}</dd>
          <dt>Override：</dt>
          <dd>{record?.configPath ?? '...'}</dd>
          <dt>状态：</dt>
          <dd>{record?.saved ? '已保存自定义配置' : '使用推荐模板'}</dd>
        </dl>
        <div className="row-flex">
          <Button
            isSmall
            disabled={!record || isBusy}
            onClick={() => {
              setText(record?.defaultContent ?? '');
              setOutcome({ tone: 'info', text: '已载入推荐模板，保存后生效。' });
            }}
          >
            推荐模板
          </Button>
          <Button isSmall disabled={isBusy} onClick={() => setOutcome(checkSize(text))}>
            校验
          </Button>
          <Button isSmall disabled={isBusy} isBusy={busy === 'saving'} onClick={() => void reset()}>
            恢复默认
          </Button>
          <Button isSmall tone="quiet" onClick={() => openOutside(GUIDE)}>
            配置文档
          </Button>
        </div>
        <textarea
          className={`textarea ${styles.code}`}
          aria-label="Codex AGENTS.md 指令"
          spellCheck={false}
          disabled={isBusy}
          value={busy === 'loading' ? '加载中...' : text}
          onChange={(event) => {
            setText(event.target.value);
            setOutcome(undefined);
          }}
        />
        <WorkMessage outcome={outcome} />
      </div>
    </Dialog>
  );
}
