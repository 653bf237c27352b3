import { isCloudId } from '../../shared/isCloudId';
import type { FileNews, FolderListing } from '../../shared/records/file';
import type { CreateProjectInput, ProjectRecord } from '../../shared/records/project';
import { cloudProjectBridge, cloudProjects } from '../cloud/cloudProjects';
import { operations } from './operations';
import { bridgeFor, pageAccountClient, resolveDesktopBridge } from './targets';

export type ProjectLocation = 'local' | 'cloud';

/** A project as the pages list it: beside the record, where it lives. */
export interface ListedProject extends ProjectRecord {
  readonly location: ProjectLocation;
}

/** The sample work of a plain browser, which is loaded there alone. */
const works = async () => (await import('./preview/sampleWork')).previewProjects;
const talks = async () => (await import('./preview/sampleWork')).previewConversations;

const inLocation =
  (location: ProjectLocation) =>
  (project: ProjectRecord): ListedProject => ({ ...project, location });

/** The author's works on this machine, which wait for no network. */
async function listProjects(): Promise<readonly ListedProject[]> {
  const found = await (resolveDesktopBridge()?.listProjects?.() ?? (await works()).list());
  return found.map(inLocation('local'));
}

async function listCloudProjects(): Promise<readonly ListedProject[]> {
  const account = await pageAccountClient()?.getDesktopAuthState();
  if (account?.status !== 'signed-in') return [];
  const found = (await cloudProjectBridge.listProjects?.()) ?? [];
  return found.map(inLocation('cloud'));
}

async function createProject({
  location,
  ...input
}: CreateProjectInput & { readonly location: ProjectLocation }): Promise<ListedProject> {
  const target = location === 'cloud' ? cloudProjectBridge : bridgeFor();
  const project = await (target?.createProject?.(input) ?? (await works()).create(input));
  return inLocation(location)(project);
}

async function deleteConversationBatch(
  projectId: string,
  conversationIds: readonly string[],
): Promise<void> {
  const ids = [...new Set(conversationIds)];
  if (ids.length === 0) return;
  if (isCloudId(projectId)) return cloudProjects.deleteConversations(projectId, ids);
  const target = bridgeFor(projectId);
  if (!target) return (await talks()).remove(projectId, ids);
  for (const id of ids) await target.deleteConversation?.(projectId, id);
}

/** What lies in each of the folders. The cloud, and a host that knows no better, are asked for each. */
async function awaitFolderNews(
  projectId: string,
  folders: readonly string[],
  includeHidden: boolean,
  knownStamps?: readonly (string | undefined)[],
): Promise<readonly (FolderListing | null)[]> {
  const target = isCloudId(projectId) ? undefined : bridgeFor(projectId);
  if (target?.awaitFolderNews) {
    return target.awaitFolderNews(projectId, folders, includeHidden, knownStamps);
  }
  return Promise.all(
    folders.map(async (folder) => ({
      stamp: '',
      entries: await operations.listFiles(projectId, folder, includeHidden),
    })),
  );
}

/**
 * The open document, when there is something new in it. A host from before this question still has
 * the real text: an answer meant for a plain browser would take its place and be saved over it.
 */
async function awaitFileNews(
  projectId: string,
  path: string,
  knownStamp?: string,
): Promise<FileNews | null> {
  const target = bridgeFor(projectId);
  if (target?.awaitFileNews) return target.awaitFileNews(projectId, path, knownStamp);
  return { stamp: '', file: await operations.readFile(projectId, path) };
}

export const projectOperations = {
  listProjects,
  listCloudProjects,
  createProject,
  deleteConversationBatch,
  awaitFolderNews,
  awaitFileNews,
  getDroppedFilePath: (file: File): string => bridgeFor()?.getDroppedFilePath?.(file) ?? '',
};
