import { useCallback, useEffect, useState } from 'react';
import type { ModelGatewayInput, ModelGatewayStatus } from '../../../shared/records/modelGateway';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../../stores/conversationStore';
import { useSettingsStore } from '../../stores/settingsStore';
import { useLatestWork } from './useLatestWork';

const emptyForm: ModelGatewayInput = { mode: 'managed', baseUrl: '', model: '', apiKey: '' };

/** The key is only ever typed here; what the host has stored never comes back. */
const formOf = ({ mode, baseUrl, model }: ModelGatewayStatus): ModelGatewayInput => ({
  mode,
  baseUrl,
  model,
  apiKey: '',
});

export interface GatewayForm {
  readonly status: ModelGatewayStatus | undefined;
  readonly form: ModelGatewayInput;
  readonly message: string;
  readonly busy: 'loading' | 'saving' | 'testing' | undefined;
  readonly change: (change: Partial<ModelGatewayInput>) => void;
  readonly save: () => Promise<void>;
  readonly test: () => Promise<void>;
  readonly clear: () => Promise<void>;
}

/** The choice between the managed gateway and the author's own, as long as a dialog shows it. */
export function useGatewayForm(isDialogOpen: boolean, isGatewayOpen: boolean): GatewayForm {
  const [status, setStatus] = useState<ModelGatewayStatus>();
  const [form, setForm] = useState(emptyForm);
  const { busy, message, setMessage, work, drop } =
    useLatestWork<NonNullable<GatewayForm['busy']>>();

  const take = useCallback((answer: ModelGatewayStatus) => {
    setStatus(answer);
    setForm(formOf(answer));
    // An endpoint of the author's brings its own model.
    if (answer.mode === 'custom') useSettingsStore.getState().setShowComposerModelSelector(false);
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each dialog that opens asks anew.
  useEffect(() => {
    if (!isDialogOpen && !isGatewayOpen) return;
    void work('loading', bridge.getModelGatewayConfig, take);
    return drop;
  }, [isDialogOpen, isGatewayOpen]);

  const { showNotice } = useConversationStore.getState();
  return {
    status,
    form,
    message,
    busy,
    change(change) {
      setForm((before) => ({ ...before, ...change }));
      setMessage('');
    },
    save: () =>
      work(
        'saving',
        () => bridge.saveModelGatewayConfig(form),
        (answer) => {
          take(answer);
          if (answer.mode === 'custom') {
            setMessage('自定义网关已保存，将从下一次运行开始生效。');
            showNotice('自定义模型网关已启用', `${answer.baseUrl} · ${answer.model}`);
          } else {
            setMessage('已切换为线上托管网关，将从下一次运行开始生效。');
            showNotice('托管模型网关已启用', '使用当前线上配置');
          }
        },
      ),
    test: () =>
      work(
        'testing',
        () => bridge.testCustomModelGateway(form),
        ({ message: text, latencyMs }) =>
          setMessage(latencyMs > 0 ? `${text}（${latencyMs} ms）` : text),
      ),
    clear: () =>
      work('saving', bridge.clearModelGatewayConfig, (answer) => {
        take(answer);
        setMessage('自定义网关配置和 API Key 已清除，当前使用托管网关。');
      }),
  };
}
