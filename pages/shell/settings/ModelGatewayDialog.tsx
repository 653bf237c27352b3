import { Button } from '../../kit/Button';
import { Select } from '../../kit/Choice';
import { Dialog, type Opening } from '../../kit/Dialog';
import { Field } from '../../kit/Field';
import styles from './settings.module.css';
import type { GatewayForm } from './useGatewayForm';
import { WorkMessage } from './WorkMessage';

const modes = [
  { value: 'managed', label: '线上托管网关' },
  { value: 'custom', label: '自定义网关' },
] as const;

export function ModelGatewayDialog({
  open,
  onOpenChange,
  gateway,
}: Opening & {
  readonly gateway: GatewayForm;
}) {
  const { form, busy, change, status } = gateway;
  const isLocked = busy === 'loading' || busy === 'saving';
  const isWorking = busy !== undefined;
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title="模型调试通道"
      description="托管模式保持当前线上链路；自定义模式直连 OpenAI Chat Completions 兼容网关。"
      width={560}
      footer={
        <>
          <div className={`${styles.start} row-flex`}>
            <Button
              tone="quiet"
              disabled={isWorking || form.mode !== 'custom'}
              isBusy={busy === 'testing'}
              onClick={() => void gateway.test()}
            >
              测试连接
            </Button>
            <Button tone="quiet" disabled={isLocked} onClick={() => void gateway.clear()}>
              清除自定义配置
            </Button>
          </div>
          <Button
            disabled={busy === 'saving' || busy === 'testing'}
            onClick={() => onOpenChange(false)}
          >
            取消
          </Button>
          <Button
            tone="primary"
            disabled={isWorking}
            isBusy={busy === 'saving'}
            onClick={() => void gateway.save()}
          >
            保存
          </Button>
        </>
      }
    >
      <div className="stack">
        <div className="form-row">
          <span className="form-label">通道模式</span>
          <Select
            label="通道模式"
            value={form.mode}
            onChange={(mode) => change({ mode })}
            options={modes}
            disabled={isLocked}
          />
        </div>
        {form.mode === 'custom' ? (
          <>
            <Field
              label="网关地址"
              value={form.baseUrl}
              placeholder="https://api.example.com/v1"
              disabled={isLocked}
              onChange={(event) => change({ baseUrl: event.target.value })}
            />
            <Field
              label="API Key"
              type="password"
              value={form.apiKey}
              placeholder={status?.hasApiKey ? '已安全保存；留空表示不修改' : '请输入 API Key'}
              disabled={isLocked}
              onChange={(event) => change({ apiKey: event.target.value })}
            />
            <Field
              label="模型"
              value={form.model}
              placeholder="例如 anthropic/claude-sonnet-4"
              disabled={isLocked}
              onChange={(event) => change({ model: event.target.value })}
            />
            <p className="setting-note">
              API Key 由系统安全存储加密，不会返回到页面、写入运行记录或发送给 Inkloom。
            </p>
          </>
        ) : (
          <p className="setting-note">
            使用当前线上固定网关、服务端模型和短期访问令牌，不修改现有调用链路。
          </p>
        )}
        <WorkMessage outcome={gateway.outcome} />
      </div>
    </Dialog>
  );
}
