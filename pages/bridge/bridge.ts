import { accountOperations } from './accountOperations';
import { agentOperations } from './agentOperations';
import { bookOperations } from './bookOperations';
import { catalogueOperations } from './catalogueOperations';
import { projectOperations } from './projectOperations';
import { shellOperations } from './shellOperations';

/**
 * The one way from the pages to the host. Each operation is served by the host, by the service of
 * cloud projects, or, in a plain browser, by the answers that stand beside its name.
 */
export const bridge = {
  ...shellOperations,
  ...accountOperations,
  ...agentOperations,
  ...projectOperations,
  ...catalogueOperations,
  ...bookOperations,
};
