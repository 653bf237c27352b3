import type { expertChannels } from '../../bridge/channels/catalogues';
import type { communitySkillChannels, userSkillChannels } from '../../bridge/channels/skills';
import type { Served } from '../../bridge/contract';
import { messageOf } from '../../shared/messageOf';
import type { Page } from '../channels';
import { note } from '../devLog';
import { deleteLocalExpert, listLocalExperts, saveLocalExpert } from './localExperts';
import { listOfficialExperts } from './officialExperts';

/** How many of the author's experts would miss a skill. */
const countBound = async (key: string): Promise<number> =>
  (await listLocalExperts()).filter(({ skillBindings = [] }) =>
    skillBindings.some(({ skillKey }) => skillKey === key),
  ).length;

type SkillRemovals = Pick<typeof communitySkillChannels, 'communityUninstallPreview'> &
  Pick<typeof userSkillChannels, 'userSkillRemovalPreview'>;

export const expertHandlers: Served<typeof expertChannels & SkillRemovals, Page> = {
  listExperts: async () => {
    // The author hears of records in an unknown form when they save one; the others stay in use.
    const own = await listLocalExperts().catch((error) => {
      note({ scope: 'experts.local', message: messageOf(error), level: 'error' });
      return [];
    });
    return [...(await listOfficialExperts()), ...own];
  },
  saveLocalExpert,
  deleteLocalExpert,
  communityUninstallPreview: (id) => countBound(`community/${id}`),
  userSkillRemovalPreview: (id) => countBound(`user/${id}`),
};
