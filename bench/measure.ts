import { monitorEventLoopDelay } from 'node:perf_hooks';

export const middleOf = (figures: readonly number[]): number =>
  figures.toSorted((a, b) => a - b)[Math.floor(figures.length / 2)] as number;

/** The middle of several runs: one slow moment of the machine does not move it. */
export async function medianOf(runs: number, measure: () => Promise<number>): Promise<number> {
  const figures: number[] = [];
  for (let i = 0; i < runs; i++) figures.push(await measure());
  return middleOf(figures);
}

/** The middles of two measurements that take turns: a machine that becomes slower slows both. */
export async function mediansInTurn(
  runs: number,
  measures: readonly [() => Promise<number>, () => Promise<number>],
): Promise<readonly [number, number]> {
  const figures: [number, number][] = [];
  for (let i = 0; i < runs; i++) figures.push([await measures[0](), await measures[1]()]);
  return [middleOf(figures.map(([one]) => one)), middleOf(figures.map(([, other]) => other))];
}

export const timeOf = async (work: () => Promise<unknown>): Promise<number> => {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
};

/** For how many milliseconds the work kept the windows waiting at the longest. */
export async function longestHold(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await work();
  delay.disable();
  return delay.max / 1e6;
}
