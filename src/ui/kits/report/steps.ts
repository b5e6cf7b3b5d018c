/** Long work in short steps: all windows share one thread, and somebody may be typing in another one. */

import { splitList } from '../../../shared/values.ts';

/** Not by a timer: a minimised program gets one a second. */
export const pause = () =>
  new Promise<void>((done) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      done();
    };
    port2.postMessage(null);
  });

/** Answers that come together have already taken a while to unpack. */
export async function readTogether<const Answers extends readonly unknown[]>(answers: Answers) {
  const read = await Promise.all(answers);
  await pause();
  return read;
}

const FIRST_STEP = 2000;

/** To compare 20,000 Arabic names takes a quarter of a second. What two steps have sorted, the next one only merges. */
export async function sortInSteps<Row>(
  rows: readonly Row[],
  compare: (one: Row, other: Row) => number,
): Promise<Row[]> {
  let sorted = [...rows];
  for (let size = FIRST_STEP; ; size *= 2) {
    const parts = splitList(sorted, size);
    for (const part of parts) {
      part.sort(compare);
      if (rows.length > FIRST_STEP) await pause();
    }
    sorted = parts.flat();
    if (size >= rows.length) return sorted;
  }
}
