import { projectSiteChannels } from '../../../bridge/channels/projects';
import type { ProjectDomain } from '../../../shared/records/archive';
import { note } from '../../devLog';
import { pushToAll } from '../../pages';
import { readProject } from '../projectStore';
import { changeProjectDomain } from './archiveFile';
import { wordErrors } from './archivePaths';
import { applyArchiveUpdate, readArchiveUpdate } from './archiveUpdate';
import { resolveCoverSource } from './cover';
import { extendFromSkeleton, rebuildFromSkeleton } from './merge';
import { extractProjectSiteBlock } from './replyBlocks';
import { buildProjectSiteBase } from './skeleton';

export const notifyDomainUpdated = (projectId: string): void =>
  pushToAll(projectSiteChannels.onProjectDomainUpdated, { projectId });

const notifyDomainRefreshing = (projectId: string, refreshing: boolean): void =>
  pushToAll(projectSiteChannels.onProjectDomainRefreshing, { projectId, refreshing });

/** The archive works in the background: a failure leaves the file as it was and is only noted. */
function noteFailure(projectId: string, message: string, error: unknown): void {
  note({
    scope: 'projects.archive',
    message,
    level: 'error',
    projectId,
    data: { error: error instanceof Error ? error.message : String(error) },
  });
}

/** Whether the new cover is an image of the project; else the one that the archive had stays. */
async function withCheckedCover(
  root: string,
  before: ProjectDomain,
  { cover, ...domain }: ProjectDomain,
): Promise<ProjectDomain> {
  if (!cover || cover === before.cover) return { ...domain, ...(cover && { cover }) };
  const checked = (await resolveCoverSource(root, cover)) ?? before.cover;
  return { ...domain, ...(checked && { cover: checked }) };
}

export interface ProjectSiteUpdateResult {
  /** The reply as the author is to see it. */
  readonly content: string;
  readonly updated: boolean;
}

/**
 * Applies what the agent reported in one round: through its tool, or else in a block of its reply.
 * All of it is stored, or nothing.
 */
export async function applyProjectSiteUpdateFromRun(
  projectId: string,
  reply: string,
  toolPayload: string | null = null,
): Promise<ProjectSiteUpdateResult> {
  const { content, payload } = extractProjectSiteBlock(reply);
  const update = readArchiveUpdate([toolPayload, payload]);
  const project = update && (await readProject(projectId));
  if (!project) return { content, updated: false };
  try {
    const updated = await changeProjectDomain(projectId, async (stored) => {
      const skeleton = await buildProjectSiteBase(project);
      const seeded = stored ? extendFromSkeleton(stored, skeleton) : skeleton.domain;
      const { domain, errors } = applyArchiveUpdate(seeded, update);
      if (errors.length > 0) throw new Error(wordErrors(errors));
      return withCheckedCover(project.folderPath, seeded, domain);
    });
    return { content, updated };
  } catch (error) {
    noteFailure(projectId, 'update.failed', error);
    return { content, updated: false };
  }
}

/** Builds the archive anew from the documents and keeps what the stored one knows beyond them. */
export async function rescanProjectDomain(projectId: string): Promise<void> {
  const project = await readProject(projectId);
  if (!project) return;
  notifyDomainRefreshing(projectId, true);
  try {
    await changeProjectDomain(projectId, async (stored) => {
      const skeleton = await buildProjectSiteBase(project);
      return stored ? rebuildFromSkeleton(stored, skeleton) : skeleton.domain;
    }).finally(() => notifyDomainRefreshing(projectId, false));
    notifyDomainUpdated(projectId);
  } catch (error) {
    noteFailure(projectId, 'rescan.failed', error);
  }
}

/** After a run: makes the archive of a novel where there is none, and follows a drama's documents. */
export async function refreshProjectDomain(projectId: string): Promise<void> {
  const project = await readProject(projectId);
  if (project?.scene === 'short-drama') return rescanProjectDomain(projectId);
  if (!project) return;
  let isBuilding = false;
  try {
    await changeProjectDomain(projectId, async (stored) => {
      if (stored) return null;
      isBuilding = true;
      notifyDomainRefreshing(projectId, true);
      return (await buildProjectSiteBase(project)).domain;
    });
  } catch (error) {
    noteFailure(projectId, 'refresh.failed', error);
    return;
  } finally {
    if (isBuilding) notifyDomainRefreshing(projectId, false);
  }
  notifyDomainUpdated(projectId);
}
