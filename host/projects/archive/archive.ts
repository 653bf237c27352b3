import { isDeepStrictEqual } from 'node:util';
import { projectSiteChannels } from '../../../bridge/channels/projects';
import { volumeNumber } from '../../../lib/archive/plotVolumes';
import { letOthersIn } from '../../../shared/breathe';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import type {
  PlotVolume,
  ProjectDomain,
  ProjectDomainReadResult,
} from '../../../shared/records/archive';
import type { ProjectRecord } from '../../../shared/records/project';
import { pushToAll } from '../../channels';
import { note } from '../../devLog';
import { reachFolder } from '../../disk/reachFolder';
import { readProject } from '../projectStore';
import { changeProjectDomain, readProjectDomain } from './archiveFile';
import { wordErrors } from './archivePaths';
import {
  type ArchiveUpdate,
  applyArchiveUpdate,
  readReports,
  withoutDoneEdits,
} from './archiveUpdate';
import { resolveCoverSource } from './cover';
import {
  extendFromSkeleton,
  followDocuments,
  mergeDomainArchive,
  rebuildFromSkeleton,
  settleWithDocuments,
} from './merge';
import { extractProjectSiteBlock } from './replyBlocks';
import { buildProjectSiteBase, type Skeleton } from './skeleton';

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

async function buildSkeleton(project: ProjectRecord): Promise<Skeleton> {
  const skeleton = await buildProjectSiteBase(project);
  await letOthersIn();
  return skeleton;
}

export interface ProjectSiteUpdateResult {
  /** The reply as the author is to see it. */
  readonly content: string;
  readonly updated: boolean;
}

/** The agent calls them vol1 and vol2, as its example does, and need not say 第一卷. */
const toldNumber = ({ id, title }: JsonRecord): number | undefined =>
  volumeNumber(title) ?? volumeNumber(`卷${/^vol([0-9]+)$/.exec(String(id))?.[1]}`);

/**
 * An agent that has just written the outlines numbers the volumes itself, before anybody else has read
 * them: 卷1 is its first, whatever outline of the whole work comes before.
 */
function withToldVolumes(
  domain: ProjectDomain,
  updates: readonly ArchiveUpdate[],
  { domain: { archive: read } }: Skeleton,
): ProjectDomain {
  const known = domain.archive.plot?.volumes ?? [];
  const isKnown = (number: number | undefined) =>
    known.some(({ title }) => volumeNumber(title) === number);
  const volumes = updates
    .flatMap(({ result }) => listOf(result?.archive?.plot?.volumes))
    .filter(isRecord)
    .filter(({ id }) => !known.some((volume) => volume.id === id))
    .map((told) => {
      const number = toldNumber(told);
      const isSame = ({ title }: PlotVolume) => number && volumeNumber(title) === number;
      const { title, docs, acts } =
        (isKnown(number) ? [] : (read.plot?.volumes ?? [])).find(isSame) ?? {};
      return { ...(title && { title }), ...(docs && { docs }), ...(acts && { acts }), ...told };
    });
  if (volumes.length === 0) return domain;
  return { ...domain, archive: mergeDomainArchive(domain.archive, { plot: { volumes } }) };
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
      const skeleton = await buildSkeleton(project);
      const empty = { ...skeleton.domain, archive: {}, told: undefined };
      const seeded = extendFromSkeleton(
        withToldVolumes(stored ?? empty, updates, skeleton),
        skeleton,
      );
      let domain = seeded;
      for (const update of updates) {
        await letOthersIn();
        const updated = applyArchiveUpdate(domain, withoutDoneEdits(domain, update));
        if (updated.errors.length > 0) throw new Error(wordErrors(updated.errors));
        domain = updated.domain;
      }
      await letOthersIn();
      return withCheckedCover(project.folderPath, seeded, settleWithDocuments(domain, skeleton));
    });
  });
  return { content, updated: updated ?? false };
}

async function rescan(project: ProjectRecord): Promise<void> {
  notifyDomainRefreshing(project.id, true);
  await changeProjectDomain(project.id, async (stored) => {
    const skeleton = await buildSkeleton(project);
    return rebuildFromSkeleton(stored ?? skeleton.domain, skeleton);
  }).finally(() => notifyDomainRefreshing(project.id, false));
  notifyDomainUpdated(project.id);
}

/** Null when the archive has all of it already. */
async function followRun(
  stored: ProjectDomain,
  project: ProjectRecord,
): Promise<ProjectDomain | null> {
  const followed = followDocuments(stored, await buildSkeleton(project));
  const { updatedAt } = stored;
  return isDeepStrictEqual({ ...followed, updatedAt }, stored) ? null : followed;
}

/** Whether the archive has changed. */
async function buildOrFollow(project: ProjectRecord): Promise<boolean> {
  let isBuilding = false;
  return changeProjectDomain(project.id, async (stored) => {
    if (stored) return followRun(stored, project);
    isBuilding = true;
    notifyDomainRefreshing(project.id, true);
    const skeleton = await buildProjectSiteBase(project);
    const { domain, isComplete } = skeleton;
    // A disk that did not answer says nothing about the work: the next look may find it whole.
    const isRead = isComplete || Object.keys(domain.archive).length > 0;
    return isRead ? followDocuments(domain, skeleton) : null;
  }).finally(() => {
    if (isBuilding) notifyDomainRefreshing(project.id, false);
  });
}

/** Builds the archive anew from the documents and keeps what the stored one knows beyond them. */
export async function rescanProjectDomain(projectId: string): Promise<void> {
  const project = await readProject(projectId);
  if (!project) return;
  // Whoever asks for it hears that there is nothing to read.
  await reachFolder(project.folderPath);
  await quietly(projectId, 'rescan', () => rescan(project));
}

/**
 * After a run: makes the archive of a novel where there is none, else adds what it lacks, and follows a
 * drama's documents.
 */
export async function refreshProjectDomain(projectId: string): Promise<void> {
  await quietly(projectId, 'refresh', async () => {
    const project = await readProject(projectId);
    if (project?.scene === 'short-drama') await rescan(project);
    else if (project) {
      await buildOrFollow(project);
      notifyDomainUpdated(projectId);
    }
  });
}

/** The archive as a run is to find it: its author may have renamed people or moved chapters since the last one. */
export async function readFollowedDomain(project: ProjectRecord): Promise<ProjectDomainReadResult> {
  await quietly(project.id, 'look', async () => {
    const isNovel = project.scene !== 'short-drama';
    if (isNovel && (await buildOrFollow(project))) notifyDomainUpdated(project.id);
  });
  return readProjectDomain(project.id);
}
