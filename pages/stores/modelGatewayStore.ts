import { create } from 'zustand';
import type { ModelGatewayStatus } from '../../shared/records/modelGateway';
import { bridge } from '../bridge/bridge';

interface ModelGatewayStore {
  /** Unknown until the host has answered. */
  readonly status: ModelGatewayStatus | undefined;
  take(status: ModelGatewayStatus): void;
}

/** Whether the agent's model is the service's, or one of the author's own. */
export const useModelGatewayStore = create<ModelGatewayStore>()((set) => ({
  status: undefined,
  take: (status) => set({ status }),
}));

/** An endpoint of the author's own brings its own model: there is nothing else to choose. */
export const useHasOwnModel = (): boolean =>
  useModelGatewayStore(({ status }) => status?.mode === 'custom');

export async function loadModelGateway(): Promise<void> {
  useModelGatewayStore.getState().take(await bridge.getModelGatewayConfig());
}
