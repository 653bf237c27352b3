import { type ChildProcess, spawn } from 'node:child_process';
import type { ThreadEvent, ThreadOptions, UserInput } from '@openai/codex-sdk';
import { isRecord, type JsonRecord } from '../../../shared/jsonValues';
import { truncateLog } from '../../redaction';
import { endProcessTree, findOrphans, killAll, processTreeOf } from './processes';

export type { ThreadEvent, ThreadItem, ThreadOptions, UserInput } from '@openai/codex-sdk';

export interface CodexProgramInput {
  readonly binaryPath: string;
  /** All that the program sees of the host's environment. */
  readonly env: Readonly<Record<string, string>>;
  readonly config: JsonRecord;
  readonly options: ThreadOptions;
  /** The thread to go on with; without it a new one begins. */
  readonly threadId?: string;
  readonly prompt: readonly UserInput[];
  readonly signal: AbortSignal;
  /** Learns the process, which may outlive a host that is killed. */
  onStart?(pid: number): unknown;
}

/** How long a program that was told to stop has for its running commands. */
const STOP_GRACE_MS = 2_500;
/** The reason stands at the end of what the program complains of. */
const MAX_COMPLAINTS = 2_400;

/** Apart from tables, a value of these kinds reads the same in TOML as in JSON. */
const toToml = (value: unknown): string =>
  isRecord(value)
    ? `{${Object.entries(value).map(([key, item]) => `${JSON.stringify(key)}=${toToml(item)}`)}}`
    : JSON.stringify(value);

/** One `key=value` for every leaf. A table whose keys hold more than plain letters is a leaf. */
const toOverrides = (config: JsonRecord, prefix = ''): string[] =>
  Object.entries(config).flatMap(([key, value]) => {
    if (value === undefined) return [];
    return isRecord(value) && Object.keys(value).every((name) => /^[\w-]+$/.test(name))
      ? toOverrides(value, `${prefix}${key}.`)
      : [`${prefix}${key}=${toToml(value)}`];
  });

export function codexArguments({
  config,
  options,
  threadId,
  prompt,
}: Pick<CodexProgramInput, 'config' | 'options' | 'threadId' | 'prompt'>): string[] {
  const { model, sandboxMode, workingDirectory, skipGitRepoCheck } = options;
  const overrides = toOverrides({
    ...config,
    web_search: options.webSearchMode,
    approval_policy: options.approvalPolicy,
  });
  return [
    'exec',
    '--experimental-json',
    ...overrides.flatMap((override) => ['--config', override]),
    ...(model ? ['--model', model] : []),
    ...(sandboxMode ? ['--sandbox', sandboxMode] : []),
    ...(workingDirectory ? ['--cd', workingDirectory] : []),
    ...(skipGitRepoCheck ? ['--skip-git-repo-check'] : []),
    ...(threadId ? ['resume', threadId] : []),
    ...prompt.flatMap((part) => (part.type === 'local_image' ? ['--image', part.path] : [])),
  ];
}

/** One event a line. Only a line feed ends a line: an author's text may hold other separators. */
async function* readEvents(output: AsyncIterable<Buffer>): AsyncGenerator<ThreadEvent> {
  const decoder = new TextDecoder();
  let pending = '';
  for await (const chunk of output) {
    const lines = (pending + decoder.decode(chunk, { stream: true })).split('\n');
    pending = lines.pop() ?? '';
    for (const line of lines) if (line.trim()) yield JSON.parse(line);
  }
}

/**
 * Asks the program to end, which ends its commands too, and insists when it does not. What a command
 * has cut loose from itself is ended as well.
 */
async function stop(child: ChildProcess, ended: Promise<unknown>): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  if (process.platform === 'win32') return endProcessTree(pid);
  const [, ...commands] = await processTreeOf(pid).catch(() => []);
  child.kill('SIGINT');
  const insist = setTimeout(() => void endProcessTree(pid), STOP_GRACE_MS);
  await ended.catch(() => {});
  clearTimeout(insist);
  killAll(commands);
}

/**
 * Runs the agent program for one turn and hands on its events as they come; an abort ends it with
 * every command that it started. Its own client library would take the whole host down with a
 * program that ends before it has read its prompt.
 */
export async function* runCodexProgram(input: CodexProgramInput): AsyncGenerator<ThreadEvent> {
  const { binaryPath, env, prompt, signal } = input;
  signal.throwIfAborted();
  const child = spawn(binaryPath, codexArguments(input), {
    env,
    // In a group of its own a Ctrl-C in the terminal reaches it only through the host.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  if (child.pid !== undefined) input.onStart?.(child.pid);
  const ended = new Promise<number | string | null>((done, fail) => {
    child.once('error', fail);
    child.once('exit', (code, killedBy) => done(code ?? killedBy));
  });
  ended.catch(() => {});
  let complaints = '';
  child.stderr.on('data', (text) => {
    complaints = (complaints + text).slice(-MAX_COMPLAINTS);
  });
  child.stdin.on('error', () => {});
  child.stdin.end(prompt.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n\n'));

  let stopping: Promise<void> | undefined;
  const giveUp = () => {
    stopping ??= stop(child, ended);
  };
  signal.addEventListener('abort', giveUp, { once: true });
  try {
    yield* readEvents(child.stdout);
    const end = await ended;
    if (end !== 0) {
      // A program that was killed leaves its commands at work in the author's folder.
      killAll(await findOrphans(env.CODEX_HOME));
      throw new Error(`Codex exited with ${end}: ${truncateLog(complaints)}`);
    }
  } finally {
    signal.removeEventListener('abort', giveUp);
    // Whoever reads no further does not want the rest done either.
    if (child.exitCode === null && child.signalCode === null) giveUp();
    await stopping;
  }
}
