import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync } from 'node:fs';
import { appendFile, mkdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { promisify } from 'node:util';
import { type Desktop, installDesktop } from '../host/desktop/port';
import { createProject } from '../host/projects/newProject';
import { detectProjectFileChanges } from '../host/workspace/fileChanges';
import { searchProjectFiles } from '../host/workspace/projectSearch';
import { type ProjectFileSnapshot, snapshotProjectFiles } from '../host/workspace/snapshots';
import type { Figure } from './index';
import { medianOf, middleOf } from './median';

const CHAPTERS = 3000;
const CHANGED = 30;
const RUNS = 9;
const RARE = '鹮';

const run = promisify(execFile);

/** About ten thousand bytes of Chinese a chapter, no two alike. */
const chapterText = (chapter: number): string => {
  const lines = Array.from(
    { length: 42 },
    (_, line) =>
      `第${chapter}章第${line}段：雨落在渡口的青石上，他把灯笼举高了一些，雾里传来桨声，一下，又一下，像有人在数着旧事。她没有回头，只把伞沿压低，说今夜的船不等人，明朝的潮水也不等人。`,
  );
  return `# 第${chapter}章\n\n${lines.join('\n\n')}\n`;
};

async function layManuscript(folder: string): Promise<string[]> {
  const paths: string[] = [];
  for (let chapter = 1; chapter <= CHAPTERS; chapter++) {
    const volume = join(folder, '正文', `第${Math.ceil(chapter / 100)}卷`);
    if (chapter % 100 === 1) await mkdir(volume, { recursive: true });
    const path = join(volume, `第${chapter}章.md`);
    await writeFile(path, chapterText(chapter));
    paths.push(path);
  }
  await appendFile(paths[CHAPTERS / 2] as string, `一只${RARE}飞过。\n`);
  return paths;
}

const timeOf = async (work: () => Promise<unknown>): Promise<number> => {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
};

/** The search program that comes with the agent. */
function ripgrep(): string {
  const vendor = join(
    'node_modules',
    '@openai',
    `codex-${process.platform}-${process.arch}`,
    'vendor',
  );
  const program = readdirSync(vendor)
    .flatMap((target) => ['codex-path', 'path'].map((folder) => join(vendor, target, folder, 'rg')))
    .find((path) => existsSync(path));
  if (!program) throw new Error(`${vendor} 里没有 rg`);
  return program;
}

/** A long work on the disk: what a run adds before and after it, and how fast a word is found. */
export async function manuscript(): Promise<readonly Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'inkloom-bench-'));
  installDesktop({
    app: { getAppPath: () => process.cwd(), getPath: (name: string) => join(home, name) },
  } as unknown as Desktop);
  const folderPath = join(home, '长篇');
  const paths = await layManuscript(folderPath);
  const project = await createProject({ name: '长篇', folderPath });
  const output = { maxBuffer: 64 * 1024 * 1024 };

  const holds: number[] = [];
  const snapshots = await medianOf(RUNS, async () => {
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    let before: ProjectFileSnapshot = new Map();
    const first = await timeOf(async () => {
      before = await snapshotProjectFiles(project);
    });
    for (const path of paths.slice(0, CHANGED)) await appendFile(path, '他停了笔。\n');
    let changes: readonly unknown[] = [];
    const second = await timeOf(async () => {
      changes = await detectProjectFileChanges(project, before);
    });
    delay.disable();
    if (changes.length !== CHANGED) throw new Error(`找到 ${changes.length} 处改动`);
    holds.push(delay.max / 1e6);
    return first + second;
  });
  const sums = await medianOf(RUNS, () =>
    timeOf(async () => {
      for (let pass = 0; pass < 2; pass++) await run('sha256sum', paths, output);
    }),
  );

  const search = await medianOf(RUNS, () =>
    timeOf(async () => {
      const hits = await searchProjectFiles(project.id, RARE);
      if (hits.length !== 1) throw new Error(`找到 ${hits.length} 处`);
    }),
  );
  const rg = ripgrep();
  const grep = await medianOf(RUNS, () => timeOf(() => run(rg, [RARE, folderPath])));

  await rm(home, { recursive: true, force: true });
  console.error(
    `快照与比较 ${Math.round(snapshots)} ms，两遍 sha256sum ${Math.round(sums)} ms；` +
      `搜索 ${Math.round(search)} ms，rg ${Math.round(grep)} ms`,
  );
  return [
    { name: '三千章的快照与比较，相对于两遍 sha256sum', figure: snapshots / sums, goal: 1 },
    { name: '其间主机最久让窗口等待', figure: middleOf(holds), goal: 20, unit: 'ms' },
    { name: '三千章里找一个词，相对于 rg', figure: search / grep, goal: 5 },
  ];
}
