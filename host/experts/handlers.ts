import type { expertChannels } from '../../bridge/channels/catalogues';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { deleteLocalExpert, listLocalExperts, saveLocalExpert } from './localExperts';
import { listOfficialExperts } from './officialExperts';

export const expertHandlers: Served<typeof expertChannels, Page> = {
  listExperts: async () => [...(await listOfficialExperts()), ...(await listLocalExperts())],
  saveLocalExpert,
  deleteLocalExpert,
};
