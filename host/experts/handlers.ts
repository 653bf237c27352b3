import type { expertChannels } from '../../bridge/channels/catalogues';
import type { Served } from '../../bridge/contract';
import { messageOf } from '../../shared/messageOf';
import type { Page } from '../channels';
import { note } from '../devLog';
import { deleteLocalExpert, listLocalExperts, saveLocalExpert } from './localExperts';
import { listOfficialExperts } from './officialExperts';

export const expertHandlers: Served<typeof expertChannels, Page> = {
  listExperts: async () => {
    // The author hears of damaged records of their own when they save one; the others stay in use.
    const own = await listLocalExperts().catch((error) => {
      note({ scope: 'experts.local', message: messageOf(error), level: 'error' });
      return [];
    });
    return [...(await listOfficialExperts()), ...own];
  },
  saveLocalExpert,
  deleteLocalExpert,
};
