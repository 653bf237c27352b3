import { fallbackExperts } from '../../shared/builtInExperts';
import type { ExpertRecord } from '../../shared/records/expert';
import { accountOperations } from './accountOperations';
import { agentOperations } from './agentOperations';
import { loadAppConfig } from './appConfig';
import { operations } from './operations';
import { projectOperations } from './projectOperations';
import { bridgeFor } from './targets';

/**
 * The one way from the pages to the host. Each operation is served by the host, by the service of
 * cloud projects, or, in a plain browser, by the answers in `preview/`.
 */
export const bridge = {
  ...operations,
  // Those that are more than a question to one of them:
  ...accountOperations,
  ...agentOperations,
  ...projectOperations,
  getAppConfig: loadAppConfig,
  /** Never empty: the built-in experts stand in for a service that names none. */
  listExperts: async (): Promise<readonly ExpertRecord[]> => {
    const experts = await bridgeFor()?.listExperts?.();
    return experts?.length ? experts : fallbackExperts;
  },
};
