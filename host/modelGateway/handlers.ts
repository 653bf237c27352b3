import type { modelGatewayChannels } from '../../bridge/channels/agent';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import {
  clearModelGatewayConfig,
  getModelGatewayConfig,
  saveModelGatewayConfig,
} from './modelGatewayService';
import { testCustomModelGateway } from './testGateway';

export const modelGatewayHandlers: Served<typeof modelGatewayChannels, Page> = {
  getModelGatewayConfig,
  saveModelGatewayConfig,
  clearModelGatewayConfig,
  testCustomModelGateway,
};
