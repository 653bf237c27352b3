import { join } from 'node:path';
import { isRecord, type JsonRecord } from '../../shared/jsonValues';
import { messageOf } from '../../shared/messageOf';
import { runScript } from '../agent/codex/runScript';
import { fileExists } from '../disk/existence';
import { resolveSkillRootById } from '../skills/resolveSkills';
import { bookLibraryRoot } from './library';
import { ensureLibraryDirectory } from './writeFailures';

const SKILL_ID = 'tool-split-chapters';

async function splitChaptersScriptPath(): Promise<string> {
  const root = await resolveSkillRootById(SKILL_ID);
  const path = root && join(root, 'scripts', 'split-chapters.mjs');
  if (path && (await fileExists(path))) return path;
  throw new Error('分章脚本未安装：请到「skill市场」安装或更新 tool-split-chapters 后重试。');
}

/** How the failures of one use of the script begin, and what they add. */
interface Wording {
  readonly failed: string;
  readonly unreadable: string;
  readonly quotesOutput?: boolean;
}

const QUOTED_CHARS = 500;

function parseSummary(output: string, { unreadable, quotesOutput }: Wording): JsonRecord {
  try {
    const summary: unknown = JSON.parse(output);
    if (isRecord(summary) && typeof summary.ok === 'boolean') return summary;
    throw new Error('stdout JSON 结构不符合预期');
  } catch (error) {
    const quote = quotesOutput ? `\nstdout：${output.slice(0, QUOTED_CHARS)}` : '';
    throw new Error(`${unreadable}：${messageOf(error)}${quote}`);
  }
}

/** Runs the splitter, a program of its own, and answers what it says of the book. */
export async function runSplitScript(
  args: readonly string[],
  wording: Wording,
): Promise<JsonRecord> {
  const path = await splitChaptersScriptPath();
  const home = bookLibraryRoot();
  await ensureLibraryDirectory(home, '创建参考书目录');
  const end = await runScript({ path, args, workingDirectory: home, home }).catch((error) => {
    throw new Error(`${wording.failed}：${messageOf(error)}`);
  });
  if (end.code !== 0) {
    throw new Error(`${wording.failed}（exit ${end.code}）：${end.complaints || end.output}`);
  }
  return parseSummary(end.output, wording);
}

export const splitArguments = (filePaths: readonly string[], bookName: string): string[] => [
  ...filePaths.flatMap((path) => ['--input', path]),
  '--title',
  bookName,
  '--reference-book-id',
  bookName,
  '--json',
];
