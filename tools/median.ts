/** The median of some durations. */
export const medianOf = (times: readonly number[]): number =>
  Number(times.toSorted((a, b) => a - b)[times.length >> 1]?.toFixed(3));

/** The median duration of a number of runs, in milliseconds; a first run that warms up does not count. */
export async function median(runs: number, run: () => unknown): Promise<number> {
  await run();
  const times: number[] = [];
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  return medianOf(times);
}
