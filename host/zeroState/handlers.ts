import type { feedChannels } from '../../bridge/channels/catalogues';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { searchLibraryBooks } from '../library/searchBooks';
import { listPromptShortcuts } from '../promptShortcuts/listShortcuts';
import { listDramaPitch } from './dramaPitch';
import { getZeroStateExamples, getZeroStateLabels } from './zeroState';

/** What the maker's site offers an author who looks for a beginning. */
export const feedHandlers: Served<typeof feedChannels, Page> = {
  searchLibraryBooks,
  listPromptShortcuts,
  getZeroStateExamples,
  getZeroStateLabels,
  listDramaPitch,
};
