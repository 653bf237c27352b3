import type { DramaRole } from '../../shared/dramaRoles';
import { dramaEpisodeIds, episodesOfFile } from '../script';
import type { ReadText } from './countedFiles';
import { countTextWords, estimateDialogueChars } from './dramaTexts';

/** What an episode is made of. */
const OF_EPISODES: ReadonlySet<DramaRole> = new Set(['script', 'shots', 'review']);

/** A document of a short drama with what it is for. */
export interface DramaFile {
  readonly path: string;
  readonly name: string;
  readonly role: DramaRole;
  readonly episodeIds: readonly string[];
  readonly modifiedAt: number;
  readonly text: string;
  readonly words: number;
  readonly dialogueChars: number;
}

export async function readDramaFile(
  read: ReadText,
  role: DramaRole,
  { path, name }: { readonly path: string; readonly name: string },
  modifiedAt: number,
): Promise<DramaFile> {
  // Source material is there for reference: it is never read and never counted.
  const text = role === 'source' ? '' : ((await read(path)) ?? '');
  return {
    path,
    name,
    role,
    episodeIds: OF_EPISODES.has(role) ? episodesOfFile(path) : dramaEpisodeIds(name),
    modifiedAt,
    text,
    words: countTextWords(text),
    dialogueChars: role === 'script' ? estimateDialogueChars(text) : 0,
  };
}

export const withRole = (
  files: readonly DramaFile[],
  ...roles: readonly DramaRole[]
): DramaFile[] => files.filter(({ role }) => roles.includes(role));
