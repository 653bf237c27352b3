import type { runChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import type { Page } from '../../channels';
import { answerAskUserQuestion } from '../activeRuns';
import { cancelQueuedAgentRun } from '../queue/messageQueue';
import { startAgentRun } from './startAgentRun';

export const runHandlers: Served<typeof runChannels, Page> = {
  startAgentRun: (input, page) => startAgentRun(input, page),
  cancelAgentRun: cancelQueuedAgentRun,
  answerAskUserQuestion,
};
