import { copyFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../shared/jsonValues';
import { baseName } from '../../shared/paths';
import type { ProjectRecord } from '../../shared/records/project';
import { keepAside } from '../disk/damagedFiles';
import { readIfPresent } from '../disk/existence';
import { parseDocument, writeJsonFileAtomically } from '../disk/jsonFiles';
import { reachFolder, unlessSilent } from '../disk/reachFolder';
import { ensureUserWorkspace } from './dataRoots';
import { detectFolderScene } from './folderScene';
import { isPathSegment } from './projectId';
import type { ProjectIndexEntry } from './projectIndex';
import { BOOK_DECON_CONTAINER_ID, bookDeconFolder, projectStateRoot } from './stateRoots';

type StoredProject = Omit<ProjectRecord, 'folderPath' | 'scene'> & Partial<ProjectRecord>;

export const recordPath = (id: string): string => join(projectStateRoot(id), 'project.json');

/** None for a record that is damaged. */
function storedIn(bytes: Buffer): StoredProject | undefined {
  const stored = parseDocument(bytes);
  return isRecord(stored) && isPathSegment(stored.id) ? (stored as StoredProject) : undefined;
}

async function folderOf(id: string, entry?: ProjectIndexEntry): Promise<string> {
  if (id === BOOK_DECON_CONTAINER_ID) return bookDeconFolder();
  return entry?.folderPath ?? join((await ensureUserWorkspace()).projectsPath, id);
}

/** A work whose record is damaged, as the index and its folder tell of it. */
async function describeFolder({ id, folderPath }: ProjectIndexEntry): Promise<ProjectRecord> {
  const { mtime } = await stat(recordPath(id));
  const scene = unlessSilent(folderPath, () => detectFolderScene(folderPath));
  return {
    id,
    name: baseName(folderPath),
    description: '',
    createdAt: mtime.toISOString(),
    updatedAt: mtime.toISOString(),
    scene: await scene.catch(() => 'novel'),
    folderPath,
  };
}

export async function readProjectOf(
  id: string,
  index: readonly ProjectIndexEntry[],
): Promise<ProjectRecord | null> {
  // One that cannot be read for a moment is not damaged: the next change would write over it.
  const bytes = await readIfPresent(recordPath(id)).catch(() => undefined);
  if (!bytes) return null;
  const entry = index.find((candidate) => candidate.id === id);
  const stored = storedIn(bytes);
  if (!stored) return entry ? describeFolder(entry).catch(() => null) : null;
  const { id: ownId, name = ownId, description = '', createdAt, updatedAt } = stored;
  const { lastConversationId, scene = 'novel' } = stored;
  return {
    id: ownId,
    name,
    description,
    createdAt,
    updatedAt,
    ...(lastConversationId && { lastConversationId }),
    scene,
    folderPath: await folderOf(id, entry),
  };
}

/** Writes the record anew. A damaged one is kept, and only replaced: a work without any is out of sight. */
export async function writeProjectRecord({ folderPath, ...stored }: ProjectRecord): Promise<void> {
  const path = recordPath(stored.id);
  const bytes = await readIfPresent(path);
  if (bytes && !storedIn(bytes)) {
    // While its folder is away, nobody knows what kind of work it is.
    await reachFolder(folderPath);
    await keepAside(path, '项目信息', copyFile);
  }
  await writeJsonFileAtomically(path, stored);
}
