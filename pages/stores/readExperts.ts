import { DEFAULT_EXPERT_ID } from '../../shared/builtInExperts';
import type { ExpertRecord } from '../../shared/records/expert';
import { bridge } from '../bridge/bridge';

let reading: Promise<readonly ExpertRecord[]> | undefined;

/** Where the service names nobody, mostly because it cannot be reached, a built-in expert stands in. */
export const hasServiceExperts = (experts: readonly ExpertRecord[]): boolean =>
  experts.some(({ origin, id }) => origin !== 'local' && id !== DEFAULT_EXPERT_ID);

/** Read until the service has named some. It may take seconds to answer. */
export function readExperts(): Promise<readonly ExpertRecord[]> {
  reading ??= bridge.listExperts().then(
    (experts) => {
      if (!hasServiceExperts(experts)) reading = undefined;
      return experts;
    },
    (error) => {
      reading = undefined;
      throw error;
    },
  );
  return reading;
}
