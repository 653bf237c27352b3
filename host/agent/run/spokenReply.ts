import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectRecord } from '../../../shared/records/project';
import { replaceFile } from '../../disk/replaceFile';
import { runDir } from '../../projects/runRecords';
import type { AgentRun } from './agentRun';

const KEPT_EVERY_MS = 2000;

/** Keeps what the agent is saying where a crash cannot take it. Answers how to end that. */
export function keepSpokenReply({ project, id, active }: AgentRun): () => Promise<void> {
  const folder = runDir(project, id);
  let kept = '';
  let writing: Promise<unknown> = Promise.resolve();
  const timer = setInterval(() => {
    const text = active.streamedAssistantText;
    if (text === kept) return;
    kept = text;
    const temporary = join(folder, `.response.${randomUUID()}.tmp`);
    // A full disk is no reason to stop the agent.
    writing = writing
      .then(() => replaceFile(join(folder, 'response.md'), text, { temporary }))
      .catch(() => {});
  }, KEPT_EVERY_MS);
  return async () => {
    clearInterval(timer);
    await writing;
  };
}

/** What it has said stands in the conversation by now, and is no part of a reply that breaks off later. */
export async function beginNextReply({ project, id, active }: AgentRun): Promise<void> {
  active.streamedAssistantText = '';
  await rm(join(runDir(project, id), 'response.md'), { force: true });
}

/** What a run had said, as far as it was kept. */
export const readSpokenReply = (project: ProjectRecord, runId: string): Promise<string> =>
  readFile(join(runDir(project, runId), 'response.md'), 'utf8').catch(() => '');
