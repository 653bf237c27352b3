import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { isRecord, textOf } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { removeFolder } from '../../disk/onceReleased';
import { scriptProgram } from './scriptProgram';

/** The version of the agent program that the workbench ships. */
export const CODEX_VERSION = '0.155.0';

const toFolderName = (id: string) =>
  /^[A-Za-z0-9_-]+$/.test(id) ? id : createHash('sha256').update(id).digest('hex');

/** Where the agent program keeps the threads of one conversation. */
export const codexHome = (
  userData: string,
  userId: string,
  projectId: string,
  conversationId = 'default',
): string => join(userData, 'codex', ...[userId, projectId, conversationId].map(toFolderName));

/** Where each account that has worked on this machine has the same place. */
async function ofEachAccount(root: string, place: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  return entries.flatMap((entry) => (entry.isDirectory() ? join(root, entry.name, place) : []));
}

/** Takes away all that the agent read and wrote in a work, or in one conversation, for whomever. */
export async function deleteThreads(
  userData: string,
  projectId: string,
  conversationId?: string,
): Promise<void> {
  const place = [projectId, ...(conversationId ? [conversationId] : [])].map(toFolderName);
  const folders = await ofEachAccount(join(userData, 'codex'), join(...place));
  await Promise.all(folders.map(removeFolder));
}

const threadFile = (home: string) => join(home, 'thread.json');

/**
 * The conversation goes on in this thread. Those that other accounts have of it lack what is said from now on:
 * whoever comes back to it begins a new one, which is told the conversation.
 */
export async function saveThread(home: string, threadId: string): Promise<void> {
  await writeJsonFileAtomically(threadFile(home), { version: CODEX_VERSION, threadId });
  const account = join(home, '..', '..');
  const homes = await ofEachAccount(join(account, '..'), relative(account, home));
  const others = homes.filter((other) => other !== home);
  await Promise.all(others.map((other) => rm(threadFile(other), { force: true })));
}

interface SavedThread {
  readonly threadId: string;
  /** All that the model is told of it, line after line. */
  readonly session: string;
}

/**
 * The thread that the next turn of the conversation can go on with. A turn that was stopped early
 * has told its thread's id but not yet written its session, and such a thread is lost.
 */
async function findSavedThread(home: string): Promise<SavedThread | undefined> {
  const saved = await readJsonFile(threadFile(home));
  const threadId = isRecord(saved) && saved.version === CODEX_VERSION && textOf(saved.threadId);
  if (!threadId) return undefined;
  const sessions = join(home, 'sessions');
  const files = await readdir(sessions, { recursive: true }).catch(() => []);
  const file = files.find((name) => name.endsWith(`-${threadId}.jsonl`));
  return file === undefined ? undefined : { threadId, session: join(sessions, file) };
}

export const readSavedThread = async (home: string): Promise<string | undefined> =>
  (await findSavedThread(home))?.threadId;

const SHORTENED = '"type":"compacted"';

/**
 * Whether the model goes on with a summary in place of the conversation. The agent program has a thread
 * shortened in the middle of a turn, or before the next one once an answer has reached the limit.
 */
function isShortened(session: Buffer, tokenLimit: number): boolean {
  const shortened = session.lastIndexOf(SHORTENED);
  if (shortened >= 0) {
    const since = session.subarray(session.indexOf('\n', shortened));
    if (!since.includes('"role":"user"')) return true;
  }
  const usage = session.lastIndexOf('"last_token_usage"');
  if (usage < 0) return false;
  const [, tokens] = /"total_tokens":([0-9]+)/.exec(session.toString('utf8', usage)) ?? [];
  return Number(tokens) >= tokenLimit;
}

/**
 * Up to where a session is worth keeping that was so long before a turn. The agent program may have had the
 * thread shortened first, and that was paid for.
 */
async function lengthToKeep(session: string, before: number): Promise<number> {
  const added = (await readFile(session)).subarray(before);
  const shortened = added.lastIndexOf(SHORTENED);
  return shortened < 0 ? before : before + added.indexOf('\n', shortened) + 1;
}

/** The thread as it is now, and how to make it so again: without what a turn has added in vain. */
export async function holdThread(home: string, tokenLimit: number) {
  const thread = await findSavedThread(home);
  const session = thread && (await readFile(thread.session));
  const size = session?.length;
  return {
    threadId: thread?.threadId,
    isShortened: session !== undefined && isShortened(session, tokenLimit),
    putBack: async (): Promise<void> => {
      if (!thread) return rm(threadFile(home), { force: true });
      await truncate(thread.session, await lengthToKeep(thread.session, size ?? 0));
      await saveThread(home, thread.threadId);
    },
  };
}

/** How services refuse a request for what is in it. Every request holds the whole thread. */
const REFUSED = [
  // Some say the same of a model that they do not have.
  '(?:unexpected status |（)(?:400|413|422)\\b(?!.*(?:not exist|not found|不存在))',
  'context_length_exceeded',
  'context (?:window|length|size)',
  '(?:prompt|input) is too long',
  'exceeds (?:the )?max',
  '内容审核',
];
const THREAD_LOST = new RegExp(`\\bthread/resume failed\\b|${REFUSED.join('|')}`, 'i');

/**
 * Whether a thread cannot go on: the agent program could not read its own records of it, as after a
 * power cut, or the model does not take what was said and shown in it, which may be too much. So would
 * end every further message.
 */
export const isThreadLost = (error: unknown): boolean => THREAD_LOST.test(String(error));

/**
 * What the agent program makes of a 429, a 503, no connection, or leave that has ended, as while a machine slept:
 * the next turn has its own. From 521 to 523, the gateway before a service has found nobody there. What an author's own
 * model answers stands behind. Used up credit does not pass.
 */
const BUSY =
  /^(?:exceeded retry limit, last status: 429|unexpected status (?:503|52[123]|401(?!.*local_run_expired)|502[^:]*: ai_forward_failed: no connection)|Selected model is at capacity|stream disconnected before completion: (?:无法连接语言模型|语言模型返回错误（(?:429|503|52[123])）(?!.*quota)))/;

/** Whether a request was refused for the moment, or never left: no model has heard it, and nothing is paid. */
export const isBusy = (error: unknown): boolean => BUSY.test(messageOf(error));

const BROKEN =
  /^(?:unexpected status |stream disconnected before completion: 语言模型返回错误（)(?:50[02]|52[09])|^stream disconnected before completion: 语言模型中断了回答(?!.*(?:quota|balance|余额))/i;

/**
 * Whether a service broke down over a request, or in the middle of its answer. It mostly takes the next one; what was too
 * long for a gateway would be so again, and be paid for again.
 */
export const hasBrokenDown = (error: unknown): boolean =>
  BROKEN.test(messageOf(error)) && !isBusy(error);

/**
 * The `node` of the agent's commands: the program that runs the workbench, in its script mode. The
 * command shell of Windows reads the path in the system's own encoding until it is told otherwise. By its name alone
 * it would start a `chcp` that lies in the author's folder.
 */
export const nodeShim = (program: string, platform = process.platform): string =>
  platform === 'win32'
    ? `@echo off\r\n"%SystemRoot%\\System32\\chcp.com" 65001 >nul\r\nset ELECTRON_RUN_AS_NODE=1\r\n"${program}" %*\r\n`
    : `#!/bin/sh\nELECTRON_RUN_AS_NODE=1 exec '${program.replaceAll("'", "'\\''")}' "$@"\n`;

/**
 * Writes what the agent program reads at its start, whole, so that no earlier setting survives.
 * Answers the folder of the `node` command.
 */
export async function prepareHome(home: string, modelCatalogue: unknown): Promise<string> {
  const commands = join(home, 'native-bin');
  await mkdir(commands, { recursive: true });
  const write = (name: string, text: string, mode: number) =>
    writeFile(join(home, name), text, { mode });
  const node = join('native-bin', process.platform === 'win32' ? 'node.cmd' : 'node');
  await Promise.all([
    write('config.toml', 'sandbox_mode = "danger-full-access"\n', 0o600),
    write('models.json', JSON.stringify(modelCatalogue), 0o600),
    write(node, nodeShim(scriptProgram()), 0o755),
  ]);
  return commands;
}
