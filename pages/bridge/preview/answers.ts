import { accountAnswers } from './accountAnswers';
import { agentAnswers } from './agentAnswers';
import { bookAnswers } from './bookAnswers';
import { catalogueAnswers } from './catalogueAnswers';
import { projectAnswers } from './projectAnswers';
import { shellAnswers } from './shellAnswers';

/** Where no host answers a call, these do. No window of the workbench loads them. */
export const previewAnswers = {
  ...shellAnswers,
  ...accountAnswers,
  ...agentAnswers,
  ...projectAnswers,
  ...catalogueAnswers,
  ...bookAnswers,
};
