/** The middle of several runs: one slow moment of the machine does not move it. */
export async function medianOf(runs: number, measure: () => Promise<number>): Promise<number> {
  const figures: number[] = [];
  for (let i = 0; i < runs; i++) figures.push(await measure());
  figures.sort((a, b) => a - b);
  return figures[Math.floor(runs / 2)] as number;
}
