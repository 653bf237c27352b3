import { spawn } from 'node:child_process';
import { afterAwake } from '../../afterAwake';
import { commandEnvironment } from './commandEnvironment';
import { endProcessTree } from './processes';
import { scriptProgram } from './scriptProgram';

export interface Script {
  /** The absolute path of the script. */
  readonly path: string;
  readonly args?: readonly string[];
  readonly workingDirectory: string;
  /** What the script takes for the home of its user. */
  readonly home: string;
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
  /** So much of what it prints is kept, in characters. */
  readonly mostOutput?: number;
}

export interface ScriptEnd {
  readonly code: number | null;
  readonly output: string;
  readonly complaints: string;
}

export class ScriptTimeoutError extends Error {}

/**
 * Runs a script with the program that runs the workbench. Scripts come with works and skills, so they
 * see no more of this process than the agent's commands do.
 */
export async function runScript(script: Script): Promise<ScriptEnd> {
  const { path, args = [], timeoutMs, signal, mostOutput = Number.POSITIVE_INFINITY } = script;
  signal?.throwIfAborted();
  const child = spawn(scriptProgram(), [path, ...args], {
    cwd: script.workingDirectory,
    env: { ...commandEnvironment(script.home), ELECTRON_RUN_AS_NODE: '1' },
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  let output = '';
  let complaints = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    if (output.length < mostOutput) output += text;
  });
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    complaints += text;
  });
  return new Promise((resolve, reject) => {
    const end = (reason: unknown) => {
      // Whoever waits hears at once; the script may take its time to die.
      if (child.pid !== undefined) void endProcessTree(child.pid);
      reject(reason);
    };
    const stop = () => end(signal?.reason);
    const forgetLimit = timeoutMs
      ? afterAwake(timeoutMs, () => end(new ScriptTimeoutError()))
      : () => {};
    const settle = () => {
      forgetLimit();
      signal?.removeEventListener('abort', stop);
    };
    signal?.addEventListener('abort', stop, { once: true });
    child.once('error', (error) => {
      settle();
      reject(error);
    });
    child.once('close', (code) => {
      settle();
      resolve({ code, output, complaints });
    });
  });
}
