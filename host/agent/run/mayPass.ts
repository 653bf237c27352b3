import { describeRunFailure } from '../../../shared/runFailure';
import { hasBrokenDown, isBusy } from '../codex/codexHome';

const CONNECTION_LOST = ['MODEL_STREAM_INTERRUPTED', 'network_failed'];

/**
 * Whether a service may do better later: it has too much to do or breaks down now and then, and a machine that is put
 * to sleep loses its connections. What a service refuses, as for used-up credit, it refuses later too.
 */
export const mayPass = (error: unknown): boolean =>
  isBusy(error) ||
  hasBrokenDown(error) ||
  CONNECTION_LOST.includes(describeRunFailure({ error }).errorCode);
