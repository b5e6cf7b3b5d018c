/** Reports of the large company: from the request to the drawn rows, and how they scroll and are searched. */
import { medianTime, openLargeProgram } from '../../../../tests/large-program.ts';

const RUNS = 5;

export default async function bench(row: (name: string, value: string, budget?: string) => void) {
  const { page, query, close } = await openLargeProgram();
  const [account] = await query("SELECT id FROM dbo.account_cards WHERE account_number = N'41'");
  const reports = [
    {
      name: 'Ledger of 20,000 rows: request to the drawn rows',
      route: 'ledger-preview',
      request: 'openLedgerPreviewWindow',
      argument: { accountId: String(account!.id), accountNumber: '41', fromDate: '2025-10-01' },
    },
    {
      name: 'Trial balance of 130,000 postings: request to the drawn rows',
      route: 'trial-balance-preview',
      request: 'openTrialBalancePreviewWindow',
      argument: { fromDate: '2025-01-01', currencyName: 'USD' },
    },
    {
      name: 'Movements of 5,000 manufacturing operations: request to the drawn rows',
      route: 'manufacturing-movements',
      request: 'openManufacturingMovementsPreviewWindow',
      argument: { fromDate: '2025-01-01', toDate: '2026-12-31' },
    },
  ];
  for (const { name, ...report } of reports) {
    const runs: Awaited<ReturnType<typeof openReport>>[] = [];
    for (let run = 0; run < RUNS; run += 1) runs.push(await page.evaluate(openReport, report));
    row(name, medianTime(runs.map(({ opening }) => opening)), '1000 ms');
    row('… all windows stand still meanwhile', medianTime(runs.map(({ stopped }) => stopped)));
    row('… a page further, drawn', medianTime(runs.map(({ scrolling }) => scrolling)), '50 ms');
  }
  await close();
}

interface OpenedReport {
  route: string;
  request: string;
  argument: object;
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
  while (rows() === 0) {
    if (performance.now() - start > 20_000) throw new Error('The report never came');
    await frame();
    stopped = Math.max(stopped, performance.now() - last);
    last = performance.now();
  }
  const opening = performance.now() - start;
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
