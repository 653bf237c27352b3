import type { ExpertRecord } from '../../shared/records/expert';
import { bridge } from '../bridge/bridge';

let reading: Promise<readonly ExpertRecord[]> | undefined;

/** Read once for each page. The service that names them may take seconds to answer. */
export function readExperts(): Promise<readonly ExpertRecord[]> {
  reading ??= bridge.listExperts().catch((error) => {
    reading = undefined;
    throw error;
  });
  return reading;
}
