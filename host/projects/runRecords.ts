import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { modelTracePush, runChannels } from '../../bridge/channels/agent';
import { mapWithConcurrency } from '../../shared/concurrency';
import type { ProjectRecord } from '../../shared/records/project';
import type { RunArtifact } from '../../shared/records/run';
import type { PushedRunEvent, RunEvent } from '../../shared/records/runEvent';
import { newestFirst } from '../../shared/sorting';
import { type Listener, pushTo } from '../channels';
import {
  appendJsonLine,
  readIntactJsonLines,
  readJsonFile,
  writeJsonFileAtomically,
} from '../disk/jsonFiles';
import { normalizeOpenClawYieldedArtifactContent } from './handOffNotice';
import { COPIES } from './keptForUndo';
import { isPathSegment, requirePathSegment } from './projectId';
import { initializeProjectIndex } from './projectIndex';
import { requireProject, touchProject } from './projectStore';
import { projectStateRoot } from './stateRoots';

/** Enough to keep the disk busy without running out of open files. */
const FILES_AT_ONCE = 16;

export const runDir = ({ id }: ProjectRecord, runId: string): string =>
  join(projectStateRoot(id), 'runs', requirePathSegment(runId));

/** Where the files of the work are kept as they were before a run, while it works. */
export const filesBefore = (project: ProjectRecord, runId: string): string =>
  join(runDir(project, runId), COPIES);

const runEventsPath = (project: ProjectRecord, runId: string): string =>
  join(runDir(project, runId), 'events.jsonl');

export const appendRunEvent = (
  project: ProjectRecord,
  runId: string,
  event: RunEvent,
): Promise<void> => appendJsonLine(runEventsPath(project, runId), event);

/** Tells the page that started the run, if it is still there. */
export function sendAgentRunEvent(
  page: Listener | undefined,
  runId: string,
  event: PushedRunEvent,
): void {
  pushTo(page, runChannels.onAgentRunEvent, { runId, event });
  if (event.type === 'model-trace') pushTo(page, modelTracePush, { runId, event });
}

/** Records an event: nobody is told of one that did not reach the disk. */
export async function publishRunEvent(
  project: ProjectRecord,
  runId: string,
  events: RunEvent[],
  page: Listener | undefined,
  event: RunEvent,
): Promise<void> {
  events.push(event);
  await appendRunEvent(project, runId, event);
  sendAgentRunEvent(page, runId, event);
}

export async function readRunEvents(projectId: string, runId: string): Promise<RunEvent[]> {
  return readIntactJsonLines(runEventsPath(await requireProject(projectId), runId));
}

export const projectArtifactPath = ({ id }: ProjectRecord, artifactId: string): string =>
  join(projectStateRoot(id), 'artifacts', `${requirePathSegment(artifactId)}.json`);

export async function saveProjectArtifact(
  project: ProjectRecord,
  artifact: RunArtifact,
): Promise<RunArtifact> {
  await writeJsonFileAtomically(projectArtifactPath(project, artifact.id), artifact);
  await touchProject(project.id);
  return { ...artifact };
}

/** Every result that was saved, in no order, those of background branches too. */
export async function readProjectArtifacts(projectId: string): Promise<readonly RunArtifact[]> {
  const folder = join(projectStateRoot(projectId), 'artifacts');
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.json'));
  const artifacts = await mapWithConcurrency(names, FILES_AT_ONCE, (name) =>
    readJsonFile<RunArtifact>(join(folder, name)),
  );
  return artifacts.filter((artifact) => artifact !== null);
}

/** The saved results for display, newest first; none for a project that is not there. */
export async function listProjectArtifacts(projectId: string): Promise<RunArtifact[]> {
  if (!isPathSegment(projectId)) return [];
  await initializeProjectIndex();
  return (await readProjectArtifacts(projectId))
    .filter(
      ({ visibility, content, createdAt }) =>
        visibility !== 'hidden' && typeof content === 'string' && typeof createdAt === 'string',
    )
    .map((artifact) => ({
      ...artifact,
      content: normalizeOpenClawYieldedArtifactContent(artifact.content),
    }))
    .sort((a, b) => newestFirst(a.createdAt, b.createdAt));
}
