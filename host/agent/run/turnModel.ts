import type { DesktopAiAccess } from '../../../shared/records/aiAccess';
import type { ModelGatewayConfig } from '../../modelGateway/modelGatewayService';
import {
  type BridgeRunRegistration,
  LocalAiBridge,
  localAiBridge,
} from '../../relay/localAiBridge';
import { askOwnEndpoint } from '../../relay/ownEndpoint';
import type { ModelConfig } from '../codex/codexConfig';
import type { AgentRun } from './agentRun';

/** Where the agent program asks its model in one turn. */
export interface TurnModel {
  readonly baseUrl: string;
  readonly token: string;
  readonly model: string;
  readonly modelConfig: ModelConfig;
  readonly relay: LocalAiBridge;
  close(): Promise<void>;
}

/** The maker's service under the run's grant, or the author's own endpoint behind a private relay. */
export async function openTurnModel(
  run: AgentRun,
  access: DesktopAiAccess & { readonly baseUrl: string },
  gateway: ModelGatewayConfig,
): Promise<TurnModel> {
  if (gateway.mode === 'managed') {
    return { ...access, relay: localAiBridge, close: async () => {} };
  }
  const relay = new LocalAiBridge(askOwnEndpoint);
  const registration: BridgeRunRegistration = {
    runId: run.id,
    upstreamToken: gateway.apiKey,
    upstreamBaseUrl: gateway.baseUrl,
    authMode: 'custom',
    isCurrentSession: () => !run.active.stop.signal.aborted,
    onComplete: async () => {},
  };
  const local = await relay.registerRun(registration).catch(async (error) => {
    // A run that was stopped just now is refused, but the relay listens already.
    await relay.close();
    throw error;
  });
  // What the service tells is true of its own model. This one gets no pictures, nor those of earlier
  // messages: many endpoints refuse whoever sends one.
  const modelConfig: ModelConfig = { input: ['text'] };
  return { ...local, model: gateway.model, modelConfig, relay, close: () => relay.close() };
}
