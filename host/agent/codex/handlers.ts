import type { runtimeChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import { messageOf } from '../../../shared/messageOf';
import type { DevLogLevel } from '../../../shared/records/shell';
import type { Page } from '../../channels';
import { note } from '../../devLog';
import { readInstructionsRecord, resetInstructions, saveInstructions } from './instructions';
import { openClawRuntimeStatus, openClawSetupStatus } from './runtimeStatus';

/** The status, with a trace of who asked and how long it took: a slow start shows here first. */
async function loggedStatus(request: string, { id: pageId }: Page) {
  const begin = performance.now();
  const log = (moment: string, level: DevLogLevel, data: object = {}) =>
    note({
      scope: 'ipc.openclaw.runtime',
      message: `${request}.${moment}`,
      level,
      data: { pageId, ...data },
    });
  const elapsed = () => ({ elapsedMs: Math.round(performance.now() - begin) });
  log('request', 'info');
  try {
    const status = await openClawRuntimeStatus();
    const { phase, selected } = status;
    log('complete', 'info', { phase, selectedSource: selected?.source, ...elapsed() });
    return status;
  } catch (error) {
    log('error', 'error', { error: messageOf(error), ...elapsed() });
    throw error;
  }
}

export const runtimeHandlers: Served<typeof runtimeChannels, Page> = {
  getOpenClawRuntimeStatus: (page) => loggedStatus('runtimeStatus', page),
  ensureOpenClawRuntime: (page) => loggedStatus('ensureRuntime', page),
  checkOpenClawUpdate: () => ({ enabled: false }),
  updateOpenClawRuntime: openClawRuntimeStatus,
  getOpenClawSetupStatus: openClawSetupStatus,
  getOpenClawAgentsConfigOverride: readInstructionsRecord,
  saveOpenClawAgentsConfigOverride: saveInstructions,
  resetOpenClawAgentsConfigOverride: resetInstructions,
};
