import { chmod, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AgentInstructions } from '../../../shared/records/agentRuntime';
import { desktop } from '../../desktop/port';

const MAX_BYTES = 64_000;
const MAX_PROJECT_CHARS = 32_000;

export const profileRoot = (): string => join(desktop.app.getPath('userData'), 'codex');
export const instructionsPath = (): string => join(profileRoot(), 'AGENTS.md');

/** What the author wants every turn of the agent to know; empty when there is nothing to read. */
export const readCodexInstructions = (): Promise<string> =>
  readFile(instructionsPath(), 'utf8').catch(() => '');

/**
 * What a work's folder wants the agent to know. The agent program reads this by itself only where it
 * trusts the folder with everything.
 */
export const readProjectInstructions = async (folder: string): Promise<string> => {
  const text = await readFile(join(folder, 'AGENTS.md'), 'utf8').catch(() => '');
  return text.slice(0, MAX_PROJECT_CHARS);
};

export async function readInstructionsRecord(): Promise<AgentInstructions> {
  const content = await readCodexInstructions();
  return {
    content,
    defaultContent: '',
    configPath: instructionsPath(),
    profile: 'codex',
    profileRoot: profileRoot(),
    saved: content !== '',
  };
}

export async function saveInstructions(content: unknown): Promise<AgentInstructions> {
  if (typeof content !== 'string' || Buffer.byteLength(content) > MAX_BYTES) {
    throw new Error('指令内容超过大小限制');
  }
  await mkdir(profileRoot(), { recursive: true });
  await writeFile(instructionsPath(), content, { mode: 0o600 });
  await chmod(instructionsPath(), 0o600);
  return readInstructionsRecord();
}

export async function resetInstructions(): Promise<AgentInstructions> {
  await rm(instructionsPath(), { force: true });
  return readInstructionsRecord();
}
