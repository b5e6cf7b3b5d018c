/** Times for `npm run bench`. */

const RUNS = 5;

/** The median of some runs, after one that warms up. */
export function measure(work: () => unknown): string {
  work();
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  }).sort((left, right) => left - right);
  return `${(times[Math.floor(RUNS / 2)] ?? 0).toFixed(1)} ms`;
}
