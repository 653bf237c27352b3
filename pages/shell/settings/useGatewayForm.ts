import { useEffect, useState } from 'react';
import type { ModelGatewayInput, ModelGatewayStatus } from '../../../shared/records/modelGateway';
import { bridge } from '../../bridge/bridge';
import { useModelGatewayStore } from '../../stores/modelGatewayStore';
import { useLatestWork } from './useLatestWork';
import type { WorkOutcome } from './WorkMessage';

const emptyForm: ModelGatewayInput = { mode: 'managed', baseUrl: '', model: '', apiKey: '' };

/** The key is only ever typed here; what the host has stored never comes back. */
const formOf = ({ mode, baseUrl, model }: ModelGatewayStatus): ModelGatewayInput => ({
  mode,
  baseUrl,
  model,
  apiKey: '',
});

/** Also when the author has closed the dialog meanwhile, the composer follows. */
async function toldToAll(answer: Promise<ModelGatewayStatus>): Promise<ModelGatewayStatus> {
  const status = await answer;
  useModelGatewayStore.getState().take(status);
  return status;
}

export interface GatewayForm {
  readonly status: ModelGatewayStatus | undefined;
  readonly form: ModelGatewayInput;
  readonly outcome: WorkOutcome | undefined;
  readonly busy: 'loading' | 'saving' | 'testing' | undefined;
  readonly change: (change: Partial<ModelGatewayInput>) => void;
  readonly save: () => Promise<void>;
  readonly test: () => Promise<void>;
  readonly clear: () => Promise<void>;
}

/** The choice between the managed gateway and the author's own, as long as a dialog shows it. */
export function useGatewayForm(isDialogOpen: boolean, isGatewayOpen: boolean): GatewayForm {
  const status = useModelGatewayStore((gateway) => gateway.status);
  const [form, setForm] = useState(emptyForm);
  const { busy, outcome, setOutcome, work, drop } =
    useLatestWork<NonNullable<GatewayForm['busy']>>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: each dialog that opens asks anew.
  useEffect(() => {
    if (!isDialogOpen && !isGatewayOpen) return;
    void work(
      'loading',
      () => toldToAll(bridge.getModelGatewayConfig()),
      (answer) => setForm(formOf(answer)),
    );
    return drop;
  }, [isDialogOpen, isGatewayOpen]);

  const succeed = (text: string) => setOutcome({ tone: 'success', text });
  return {
    status,
    form,
    outcome,
    busy,
    change(change) {
      setForm((before) => ({ ...before, ...change }));
      setOutcome(undefined);
    },
    save: () =>
      work(
        'saving',
        () => toldToAll(bridge.saveModelGatewayConfig(form)),
        (answer) => {
          setForm(formOf(answer));
          succeed(
            answer.mode === 'custom'
              ? '自定义网关已保存，将从下一次运行开始生效。'
              : '已切换为线上托管网关，将从下一次运行开始生效。',
          );
        },
      ),
    test: () =>
      work(
        'testing',
        () => bridge.testCustomModelGateway(form),
        ({ ok, message, latencyMs }) =>
          setOutcome({
            tone: ok ? 'success' : 'danger',
            text: latencyMs > 0 ? `${message}（${latencyMs} ms）` : message,
          }),
      ),
    clear: () =>
      work(
        'saving',
        () => toldToAll(bridge.clearModelGatewayConfig()),
        (answer) => {
          setForm(formOf(answer));
          succeed('自定义网关配置和 API Key 已清除，当前使用托管网关。');
        },
      ),
  };
}
