/** For benches of long lists: what the user waits for, from the request to the drawn rows and from a typed text to its rows. */
import type { openUnwatchedPage } from './unwatched-page.ts';

interface SearchedList {
  route: string;
  request: string;
  /** The rows that stand first, and those that a search finds. */
  rows: string;
  found: string;
  /** No row that stands there before has it. */
  text: string;
}

const RUNS = 5;

export async function measureList(
  page: Awaited<ReturnType<typeof openUnwatchedPage>>,
  list: SearchedList,
): Promise<{ opening: string; search: string }> {
  const times: [opening: number, search: number][] = [];
  for (let run = 0; run < RUNS; run += 1) times.push(await page.evaluate(openAndSearch, list));
  return { opening: median(times.map(([time]) => time)), search: median(times.map(([, time]) => time)) };
}

/** Runs in the surface, and ends each time with the picture that shows the first rows. */
async function openAndSearch(list: SearchedList): Promise<[opening: number, search: number]> {
  type WindowPage = Window & { morvaneWindow: Record<string, () => unknown> };
  const pageOf = (route: string) =>
    document.querySelector<HTMLIFrameElement>(`iframe[data-route="${route}"]:not([data-hidden])`)
      ?.contentWindow as WindowPage | undefined;
  const shown = async (rows: string, text: string) => {
    const start = performance.now();
    do await new Promise(requestAnimationFrame);
    while (!pageOf(list.route)?.document.querySelector(rows)?.textContent.includes(text));
    return performance.now() - start;
  };
  while (!pageOf('main')?.morvaneWindow) await new Promise(requestAnimationFrame);
  void pageOf('main')!.morvaneWindow[list.request]!();
  const opening = await shown(list.rows, '');

  const window = pageOf(list.route)!;
  const input = window.document.querySelector('input')!;
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(input), 'value')!.set!.call(input, list.text);
  input.dispatchEvent(new Event('input', { bubbles: true }));
  const search = await shown(list.found, list.text);
  void window.morvaneWindow.close!();
  await new Promise((done) => setTimeout(done, 500));
  return [opening, search];
}

const median = (times: number[]): string =>
  `${times.sort((left, right) => left - right)[times.length >> 1]!.toFixed(0)} ms`;
