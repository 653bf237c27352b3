import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { isRecord, parseJson } from '../../../shared/jsonValues';
import { profileRoot } from '../codex/instructions';
import { runScript, ScriptTimeoutError } from '../codex/runScript';
import type { GoalMetrics } from './goalRecord';

const VERIFIER_TIMEOUT_MS = 30_000;
const VERIFIER_MAX_STDOUT_BYTES = 64 * 1024;

/** What the script of a goal says of the work. */
export interface GoalVerifierResult {
  readonly done: boolean;
  /** The author has to decide something. */
  readonly stop: boolean;
  readonly metrics: GoalMetrics;
  readonly reason: string;
}

interface VerifierScript {
  readonly projectFolder: string;
  readonly scriptRelPath: string;
}

function readAnswer(output: string): GoalVerifierResult {
  const answer = output
    .split(/\r?\n/)
    .map((line) => parseJson(line.trim()))
    .find(isRecord);
  if (!answer) throw new Error('验收脚本未输出合法的一行 JSON。');
  return {
    done: answer.done === true,
    stop: answer.stop === true,
    metrics: isRecord(answer.metrics) ? answer.metrics : null,
    reason: typeof answer.reason === 'string' ? answer.reason : '',
  };
}

export async function runVerifier({
  projectFolder,
  scriptRelPath,
}: VerifierScript): Promise<GoalVerifierResult> {
  const { code, output, complaints } = await runScript({
    path: resolve(projectFolder, scriptRelPath),
    workingDirectory: projectFolder,
    home: profileRoot(),
    timeoutMs: VERIFIER_TIMEOUT_MS,
    mostOutput: VERIFIER_MAX_STDOUT_BYTES,
  }).catch((error) => {
    throw error instanceof ScriptTimeoutError ? new Error('验收脚本执行超时（30 秒）') : error;
  });
  if (code !== 0) throw new Error(`验收脚本退出码 ${code}：${complaints.trim() || '无 stderr'}`);
  return readAnswer(output);
}

/** Runs the script once, to see that it can. */
export async function validateVerifierScript(script: VerifierScript): Promise<GoalVerifierResult> {
  const path = resolve(script.projectFolder, script.scriptRelPath);
  const status = await stat(path).catch(() => undefined);
  if (!status?.isFile()) throw new Error(`验收脚本不存在：${script.scriptRelPath}`);
  return runVerifier(script);
}
