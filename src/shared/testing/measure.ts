/** Times for `npm run bench`: the median of some runs, after one that warms up. */

const RUNS = 5;

const median = (times: number[]): string =>
  `${(times.sort((left, right) => left - right)[Math.floor(RUNS / 2)] ?? 0).toFixed(1)} ms`;

export function measure(work: () => unknown): string {
  work();
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return median(times);
}

export async function measureAsync(work: () => Promise<unknown>): Promise<string> {
  await work();
  const times: number[] = [];
  while (times.length < RUNS) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return median(times);
}
