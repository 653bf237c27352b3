import { DOMAIN_SCHEMA_VERSION } from '../../../lib/archive/skeleton';
import { isFilledText, isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import { applyProjectSiteUpdateFromRun, notifyDomainUpdated } from '../../projects/archive/archive';
import { readProjectDomain } from '../../projects/archive/archiveFile';
import { resolveProjectSitePath, wordErrors } from '../../projects/archive/archivePaths';
import { applyArchiveUpdate, readSiteCall } from '../../projects/archive/archiveUpdate';
import { findCoverFault } from '../../projects/archive/cover';
import { lookForReports, withChapters } from '../../projects/archive/looks';
import { projectSiteSitemapText } from '../../projects/archive/sitemap';
import { buildProjectSiteBase, readChapters } from '../../projects/archive/skeleton';
import { readProject } from '../../projects/projectStore';
import { reviewSiteCall } from './siteCallReview';
import { readProjectSiteInboxPayload, recordSiteCall, siteInboxFolder } from './siteInbox';

const MAX_EDITS = 200;
const MAX_SHOWN_ERRORS = 10;

const EMPTY_DOMAIN: ProjectDomain = {
  schemaVersion: DOMAIN_SCHEMA_VERSION,
  template: 'novel',
  updatedAt: '',
  stale: false,
  archive: {},
  binding: { pages: {} },
};

/**
 * The archive as the end of the round will find it: with the chapters that the agent has just written,
 * which may share their numbers with others.
 */
async function readArchive(projectId: string): Promise<ProjectDomain | null> {
  const [project, { domain }] = await Promise.all([
    readProject(projectId),
    readProjectDomain(projectId),
  ]);
  if (!domain || project?.scene !== 'novel') return domain;
  const chapters = await readChapters(project.folderPath);
  return { ...domain, archive: withChapters(domain.archive, chapters) };
}

/** What the documents of a short drama tell: its archive follows them after every run. */
async function readFollowedDocuments(projectId: string): Promise<ProjectArchive | undefined> {
  const project = await readProject(projectId);
  if (project?.scene !== 'short-drama') return undefined;
  return (await buildProjectSiteBase(project)).domain.archive;
}

/** The end of the round would pass over such a cover without a word. */
async function findCoverFaults(projectId: string, call: JsonRecord) {
  const project = await readProject(projectId);
  const edited = listOf(call.edits).flatMap((edit) =>
    isRecord(edit) && edit.path === '/cover' ? [edit.value] : [],
  );
  const covers = project ? [call.cover, ...edited].filter(isFilledText) : [];
  const errors = await Promise.all(
    covers.map((cover) => findCoverFault(project?.folderPath ?? '', cover)),
  );
  return errors.flatMap((error) => (error ? [{ path: 'cover', error }] : []));
}

const RECORDED = '已记录，本轮结束时会写入项目总档。';

/**
 * The agent's tool that changes the archive. Nothing is stored before the round ends, so a call is
 * tried out on top of those that wait already: what is accepted here applies later.
 */
export async function updateProjectSite(
  projectId: string,
  runId: string,
  call: JsonRecord,
): Promise<{ readonly accepted: true; readonly message: string }> {
  if (listOf(call.edits).length > MAX_EDITS) throw new Error(`一次最多 ${MAX_EDITS} 条编辑`);
  const { ignored, longer } = await recordSiteCall(runId, call, async (earlier) => {
    const [domain, documents, coverFaults] = await Promise.all([
      readArchive(projectId),
      readFollowedDocuments(projectId),
      findCoverFaults(projectId, call),
    ]);
    const before = earlier.reduce(
      (archive: ProjectDomain, waiting) =>
        applyArchiveUpdate(archive, readSiteCall(waiting)).domain,
      domain ?? EMPTY_DOMAIN,
    );
    const review = reviewSiteCall(before, call, documents);
    const errors = [...review.errors, ...coverFaults];
    if (errors.length === 0) return review;
    const told = wordErrors(errors.slice(0, MAX_SHOWN_ERRORS));
    throw new Error(`INVALID_PROJECT_SITE_EDIT：${told}。按 sitemap 里的 path 修正后重试。`);
  });
  const name = (parts: readonly string[]) => parts.slice(0, MAX_SHOWN_ERRORS).join('、');
  const hints = [
    ignored.length > 0 &&
      `这些部分没有生效：${name(ignored)}。总档里已有的内容要用 edits 按 path 改。`,
    longer.length > 0 && `${name(longer)} 里没提到的行仍然保留，要去掉的用 delete。`,
  ];
  return { accepted: true, message: [RECORDED, ...hints].filter(Boolean).join('') };
}

/** The archive with what the agent has just written into the documents. */
async function readWithDocuments(projectId: string): Promise<Partial<ProjectDomain>> {
  const [project, { domain }] = await Promise.all([
    readProject(projectId),
    readProjectDomain(projectId),
  ]);
  if (!project) return domain ?? {};
  const looked = lookForReports(domain, await buildProjectSiteBase(project, domain));
  return { ...looked, updatedAt: domain?.updatedAt ?? looked.updatedAt };
}

/** The agent's tool that reads the archive: all of it, one value, or the map of its paths. */
export async function readProjectSite(
  projectId: string,
  { path, mode }: JsonRecord,
): Promise<unknown> {
  const { told: _, ...domain } = await readWithDocuments(projectId);
  if (mode === 'sitemap') return projectSiteSitemapText(domain);
  if (!isFilledText(path)) return domain;
  const value = resolveProjectSitePath(domain, path);
  if (value === undefined) throw new Error('路径不存在；请用 sitemap 里的 path。');
  return value;
}

/** Ends a round: stores what the agent reported and answers the reply without its reports. */
export async function applyPendingProjectSiteUpdate(
  projectId: string,
  runId: string,
  reply: string,
): Promise<string> {
  const calls = await readProjectSiteInboxPayload(siteInboxFolder(runId), runId);
  const { content, updated } = await applyProjectSiteUpdateFromRun(projectId, reply, calls);
  if (updated) notifyDomainUpdated(projectId);
  return content;
}
