/*
 * Measures the host's file work on a long novel against command-line tools that do similar work on
 * the same files. First come a snapshot, thirty changed chapters and the comparison, set against
 * two passes of sha256sum; then the search for a rare character, set against rg. Ratios rather
 * than plain times make up two of the three figures, so that a slow machine weighs on both sides.
 * Wrong counts of changes or hits throw instead of yielding a time.
 */
import { execFile } from 'node:child_process';
import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { codexBinaryPath, toolsOf } from '../host/agent/codex/binaryPath';
import { detectProjectFileChanges } from '../host/workspace/fileChanges';
import { searchProjectFiles } from '../host/workspace/projectSearch';
import { type ProjectFileSnapshot, snapshotProjectFiles } from '../host/workspace/snapshots';
import type { Figure } from './index';
import { layLongWork } from './longWork';
import { longestHold, medianOf, middleOf, timeOf } from './measure';

const CHANGED = 30;
const RUNS = 9;
const RARE = '鹮';

const run = promisify(execFile);

/** A long work on the disk: what a run adds before and after it, and how fast a word is found. */
export async function manuscript(): Promise<readonly Figure[]> {
  const { project, paths } = await layLongWork(42);
  const { folderPath } = project;
  // This is done once, before any run, so the search has exactly one hit to find. Index 1500 is
  // chapter 1501, well away from the chapters that are changed below.
  await appendFile(paths[paths.length / 2] as string, `一只${RARE}飞过。\n`);
  const output = { maxBuffer: 64 * 1024 * 1024 };

  const holds: number[] = [];
  const snapshots = await medianOf(RUNS, async () => {
    let time = 0;
    // The hold spans everything in here, the appending too, while `time` adds up only the two
    // calls to the host.
    const hold = await longestHold(async () => {
      let before: ProjectFileSnapshot = new Map();
      time += await timeOf(async () => {
        before = await snapshotProjectFiles(project);
      });
      // The same thirty chapters grow by a line in each run. Each run takes its own snapshot
      // first, so the comparison still has to find thirty.
      for (const path of paths.slice(0, CHANGED)) await appendFile(path, '他停了笔。\n');
      time += await timeOf(async () => {
        const changes = await detectProjectFileChanges(project, before);
        if (changes.length !== CHANGED) throw new Error(`找到 ${changes.length} 处改动`);
      });
    });
    holds.push(hold);
    return time;
  });
  const sums = await medianOf(RUNS, () =>
    timeOf(async () => {
      // One pass stands against the snapshot, the other against the comparison.
      for (let pass = 0; pass < 2; pass++) await run('sha256sum', paths, output);
    }),
  );

  const search = await medianOf(RUNS, () =>
    timeOf(async () => {
      const hits = await searchProjectFiles(project.id, RARE);
      if (hits.length !== 1) throw new Error(`找到 ${hits.length} 处`);
    }),
  );
  const rg = join(toolsOf(codexBinaryPath()), 'rg');
  // rg exits with an error code when nothing matches, and that rejects the promise, so a search
  // without a hit is never timed.
  const grep = await medianOf(RUNS, () => timeOf(() => run(rg, [RARE, folderPath])));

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
