import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../shared/concurrency';
import { inTurn } from '../../shared/inTurn';
import { isCloudId } from '../../shared/isCloudId';
import type { DraftKind, KeptDraft } from '../../shared/records/draft';
import { ifPresent } from '../disk/existence';
import { readJsonFile, writeJsonFileAtomically } from '../disk/jsonFiles';
import { workspaceFolder } from './dataRoots';
import { requireProject } from './projectStore';
import { writeInSpareRoom } from './spareRoom';
import { projectStateRoot } from './stateRoots';

const FOLDERS: Readonly<Record<DraftKind, string>> = {
  document: 'documents',
  composer: 'composers',
  answers: 'answers',
  edits: 'edits',
  saved: 'saved',
};

const FILES_AT_ONCE = 16;

/** Names are longer than those of files may be, and hold what these may not. */
const shorten = (name: string) => createHash('sha256').update(name).digest('hex').slice(0, 32);
const fileOf = (name: string) => `${shorten(name)}.json`;

/**
 * With the work's records, so that they go where these go, and never among the author's documents. A
 * work in the cloud has no records here.
 */
async function folderOf(projectId: string, kind: DraftKind): Promise<string> {
  const root = isCloudId(projectId)
    ? join(workspaceFolder(), 'cloud', shorten(projectId))
    : projectStateRoot((await requireProject(projectId)).id);
  return join(root, 'drafts', FOLDERS[kind]);
}

/** The last word counts: drafts are kept and forgotten in the order in which the pages say so. */
const inOrder = <T>(projectId: string, change: () => Promise<T>): Promise<T> =>
  inTurn(`drafts of ${projectId}`, change);

/** The works in whose documents something was typed since the program began. */
export const typedInto = new Set<string>();

const keepDraft = (projectId: string, draft: KeptDraft): Promise<void> =>
  inOrder(projectId, async () => {
    const file = join(await folderOf(projectId, draft.kind), fileOf(draft.name));
    if (draft.kind === 'document') typedInto.add(projectId);
    await writeInSpareRoom(() => writeJsonFileAtomically(file, draft));
  });

const forgetDraft = (projectId: string, kind: DraftKind, name: string): Promise<void> =>
  inOrder(projectId, async () =>
    rm(join(await folderOf(projectId, kind), fileOf(name)), { force: true }),
  );

const readDrafts = (projectId: string, kind: DraftKind): Promise<KeptDraft[]> =>
  inOrder(projectId, async () => {
    const folder = await folderOf(projectId, kind);
    const names = (await ifPresent(readdir(folder))) ?? [];
    const drafts = await mapWithConcurrency(names, FILES_AT_ONCE, async (name) => {
      if (name.endsWith('.json')) return readJsonFile<KeptDraft>(join(folder, name));
      // A crash left it unfinished; while drafts are read none is written.
      await rm(join(folder, name), { force: true });
      return null;
    });
    return drafts.filter((draft) => draft !== null);
  });

export const draftHandlers = { readDrafts, keepDraft, forgetDraft };
