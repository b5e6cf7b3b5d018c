/** For benches of reports: from the request to the drawn rows, how long all windows stand still meanwhile, and how they scroll. */
import { medianTime } from './large-program.ts';
import type { openUnwatchedPage } from './unwatched-page.ts';

const RUNS = 5;

interface OpenedReport {
  route: string;
  request: string;
  argument: object;
}

export async function measureReport(
  page: Awaited<ReturnType<typeof openUnwatchedPage>>,
  report: OpenedReport,
): Promise<Record<'opening' | 'stopped' | 'scrolling', string>> {
  const runs: Awaited<ReturnType<typeof openReport>>[] = [];
  for (let run = 0; run < RUNS; run += 1) runs.push(await page.evaluate(openReport, report));
  return {
    opening: medianTime(runs.map(({ opening }) => opening)),
    stopped: medianTime(runs.map(({ stopped }) => stopped)),
    scrolling: medianTime(runs.map(({ scrolling }) => scrolling)),
  };
}

/** Runs in the surface. */
async function openReport({ route, request, argument }: OpenedReport) {
  type WindowPage = Window & { morvaneWindow: Record<string, (argument?: object) => unknown> };
  const frame = () => new Promise(requestAnimationFrame);
  const pageOf = (name: string) =>
    document.querySelector<HTMLIFrameElement>(`iframe[data-route="${name}"]:not([data-hidden])`)
      ?.contentWindow as WindowPage | undefined;
  while (!pageOf('main')?.morvaneWindow) await frame();
  await new Promise((done) => setTimeout(done, 1500));
  const rows = () => pageOf(route)?.document.querySelectorAll('.report tr[aria-rowindex]').length ?? 0;
  const start = performance.now();
  void pageOf('main')!.morvaneWindow[request]!(argument);
  let last = start;
  let stopped = 0;
  const watch = async () => {
    await frame();
    stopped = Math.max(stopped, performance.now() - last);
    last = performance.now();
  };
  while (rows() === 0) {
    if (performance.now() - start > 20_000) throw new Error('The report never came');
    await watch();
  }
  const opening = performance.now() - start;
  // Rows of before may stand there first, and those that have come may be kept.
  while (last - start < opening + 1500) await watch();
  let scrolling = 0;
  const scroll = pageOf(route)!.document.querySelector('.scroll')!;
  for (let step = 0; step < 10; step += 1) {
    const from = performance.now();
    scroll.scrollTop += 500;
    await frame();
    await frame();
    scrolling = Math.max(scrolling, performance.now() - from);
  }
  void pageOf(route)!.morvaneWindow.close!();
  return { opening, stopped, scrolling };
}
