import type { runtimeChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import { note } from '../../devLog';
import type { Page } from '../../pages';
import { readInstructionsRecord, resetInstructions, saveInstructions } from './instructions';
import { openClawRuntimeStatus, openClawSetupStatus } from './runtimeStatus';

async function loggedStatus(request: string) {
  const begin = performance.now();
  const log = (message: string, data: object = {}) =>
    note({ scope: 'ipc.openclaw.runtime', message, data });
  log(`${request}.request`);
  const status = await openClawRuntimeStatus();
  const { phase, selected } = status;
  const elapsedMs = Math.round(performance.now() - begin);
  log(`${request}.done`, { phase, source: selected?.source, elapsedMs });
  return status;
}

export const runtimeHandlers: Served<typeof runtimeChannels, Page> = {
  getOpenClawRuntimeStatus: () => loggedStatus('runtimeStatus'),
  ensureOpenClawRuntime: () => loggedStatus('ensureRuntime'),
  checkOpenClawUpdate: () => ({ enabled: false }),
  updateOpenClawRuntime: openClawRuntimeStatus,
  getOpenClawSetupStatus: openClawSetupStatus,
  getOpenClawAgentsConfigOverride: readInstructionsRecord,
  saveOpenClawAgentsConfigOverride: saveInstructions,
  resetOpenClawAgentsConfigOverride: resetInstructions,
};
