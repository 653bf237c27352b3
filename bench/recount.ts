/*
 * Times how long the host takes to count a novel of three thousand chapters, from scratch and
 * incrementally. Both series run under one watch for the longest hold. That hold and the time of
 * `wc` are only printed for comparison; the two medians are the figures.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { recountProject } from '../host/projects/facts/recounts';
import type { Figure } from './index';
import { layLongWork } from './longWork';
import { longestHold, medianOf, timeOf } from './measure';

const RUNS = 5;
const run = promisify(execFile);

/** What it takes to count a long work, whole and at the end of a run. */
export async function recount(): Promise<readonly Figure[]> {
  const { project, paths } = await layLongWork(19);
  let full = 0;
  let incremental = 0;
  const hold = await longestHold(async () => {
    full = await medianOf(RUNS, () =>
      timeOf(async () => {
        const { truncated } = await recountProject(project.id);
        // A count that stopped early would look fast, so it ends the measurement.
        if (truncated) throw new Error('没有数完');
      }),
    );
    // The full counts come first, and no chapter is written in between, so these runs meet an
    // unchanged work.
    incremental = await medianOf(RUNS, () =>
      timeOf(() => recountProject(project.id, 'incremental')),
    );
  });
  // The UTF-8 locale has `-m` count characters; in the plain C locale it would count bytes.
  const wc = await medianOf(RUNS, () =>
    timeOf(() => run('wc', ['-m', ...paths], { maxBuffer: 2 ** 26, env: { LC_ALL: 'C.UTF-8' } })),
  );
  console.error(
    `重新统计 ${Math.round(full)} ms，wc -m ${Math.round(wc)} ms；` +
      `其间主机最久让窗口等待 ${Math.round(hold)} ms`,
  );
  return [
    { name: '三千章重新统计', figure: full, goal: 1500, unit: 'ms' },
    { name: '一次运行后更新统计', figure: incremental, goal: 100, unit: 'ms' },
  ];
}
