import { isDeepStrictEqual } from 'node:util';
import { projectSiteChannels } from '../../../bridge/channels/projects';
import { letOthersIn } from '../../../shared/breathe';
import type { JsonRecord } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import type { ProjectDomain } from '../../../shared/records/archive';
import type { ProjectRecord } from '../../../shared/records/project';
import { pushToAll } from '../../channels';
import { note } from '../../devLog';
import { reachFolder } from '../../disk/reachFolder';
import { readProject } from '../projectStore';
import { changeProjectDomain, readProjectDomain } from './archiveFile';
import { wordErrors } from './archivePaths';
import { applyArchiveUpdate, readReports, withoutDoneEdits } from './archiveUpdate';
import { resolveCoverSource } from './cover';
import {
  arrangeAsDocuments,
  followChanges,
  lookAtDocuments,
  lookForReports,
  settleReports,
} from './looks';
import { scanProjectFiles } from './projectScan';
import { extractProjectSiteBlock } from './replyBlocks';
import { buildProjectSiteBase } from './skeleton';

export const notifyDomainUpdated = (projectId: string): void =>
  pushToAll(projectSiteChannels.onProjectDomainUpdated, { projectId });

const notifyDomainRefreshing = (projectId: string, refreshing: boolean): void =>
  pushToAll(projectSiteChannels.onProjectDomainRefreshing, { projectId, refreshing });

/** The archive works in the background: a failure leaves the file as it was and is only noted. */
const quietly = <T>(
  projectId: string,
  what: string,
  work: () => Promise<T>,
): Promise<T | undefined> =>
  work().catch((error) => {
    const data = { error: messageOf(error) };
    note({ scope: 'projects.archive', message: `${what}.failed`, level: 'error', projectId, data });
    return undefined;
  });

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
 * Applies what the agent reported in one round: through the calls of its tool, or else in a block of
 * its reply. All of it is stored, or nothing.
 */
export async function applyProjectSiteUpdateFromRun(
  projectId: string,
  reply: string,
  calls: readonly JsonRecord[] = [],
): Promise<ProjectSiteUpdateResult> {
  const { content, payload } = extractProjectSiteBlock(reply);
  const updates = readReports(calls, payload);
  if (updates.length === 0) return { content, updated: false };
  const updated = await quietly(projectId, 'update', async () => {
    const project = await readProject(projectId);
    if (!project) return false;
    return changeProjectDomain(projectId, async (stored) => {
      const skeleton = await buildProjectSiteBase(project, stored);
      const seeded = lookForReports(stored, skeleton);
      let domain = seeded;
      for (const update of updates) {
        await letOthersIn();
        const updated = applyArchiveUpdate(domain, withoutDoneEdits(domain, update));
        if (updated.errors.length > 0) throw new Error(wordErrors(updated.errors));
        domain = updated.domain;
      }
      // They may have told of somebody whom the notes have named all along.
      const listed = await skeleton.list(domain.archive);
      const settled = settleReports(domain, { ...skeleton, listed });
      return withCheckedCover(project.folderPath, seeded, settled);
    });
  });
  return { content, updated: updated ?? false };
}

/**
 * Makes the archive where there is none, else compares it with the documents. Answers it, and whether it has changed.
 * What its author has asked for always bears the time of that.
 */
async function look(project: ProjectRecord, isAsked = false) {
  let isShown = false;
  let current: ProjectDomain | null = null;
  const hasChanged = await changeProjectDomain(project.id, async (stored) => {
    isShown = isAsked || stored === null;
    if (isShown) notifyDomainRefreshing(project.id, true);
    const skeleton = await buildProjectSiteBase(project, stored);
    // A disk that did not answer says nothing about the work: the next look may find it whole.
    const isRead = skeleton.isComplete || Object.keys(skeleton.domain.archive).length > 0;
    if (!stored && !isRead) return null;
    // Whatever a drama's documents say of people and rules holds at once.
    const isLed = isAsked || project.scene === 'short-drama';
    const end = isLed ? arrangeAsDocuments : followChanges;
    const domain = await lookAtDocuments(stored, skeleton, end);
    const isSame =
      !isAsked && isDeepStrictEqual({ ...domain, updatedAt: stored?.updatedAt }, stored);
    current = isSame ? stored : domain;
    return isSame ? null : domain;
  }).finally(() => {
    if (isShown) notifyDomainRefreshing(project.id, false);
  });
  return { domain: current as ProjectDomain | null, hasChanged };
}

/** Builds the archive anew from the documents and keeps what the stored one knows beyond them. */
export async function rescanProjectDomain(projectId: string): Promise<void> {
  const project = await readProject(projectId);
  if (!project) return;
  // Whoever asks for it hears that there is nothing to read.
  await reachFolder(project.folderPath);
  await quietly(projectId, 'rescan', async () => {
    await look(project, true);
    notifyDomainUpdated(projectId);
  });
}

/**
 * After a run: makes the archive of a novel where there is none, else adds what it lacks, and follows a
 * drama's documents.
 */
export async function refreshProjectDomain(projectId: string): Promise<void> {
  await quietly(projectId, 'refresh', async () => {
    const project = await readProject(projectId);
    if (!project) return;
    await look(project, project.scene === 'short-drama');
    notifyDomainUpdated(projectId);
  });
}

/** The documents of each work as the last run found them, and when its archive was written that followed them. */
const followed = new Map<string, string>();

/** The archive as a run is to find it: its author may have renamed people or moved chapters since the last one. */
export async function readFollowedDomain(project: ProjectRecord): Promise<ProjectDomain | null> {
  const files = await scanProjectFiles(project.folderPath);
  // A run may have written chapters that its author has undone since: the files are as they were, and not the archive.
  const stampOf = (domain: ProjectDomain) =>
    JSON.stringify([domain.updatedAt, project.folderPath, files]);
  const { domain } = await readProjectDomain(project.id);
  if (domain && followed.get(project.id) === stampOf(domain)) return domain;
  const looked = await quietly(project.id, 'look', () => look(project));
  if (looked?.domain) followed.set(project.id, stampOf(looked.domain));
  if (looked?.hasChanged) notifyDomainUpdated(project.id);
  return looked?.domain ?? domain;
}
