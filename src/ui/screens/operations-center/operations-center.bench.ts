/** 2,000 orders with photos of 100,000 letters: from the request to the drawn list, and what its reading costs others. */
import sql from 'mssql';
import { sharedTestServer } from '../../../../platform/sqlserver/testing.ts';
import { medianTime } from '../../../../tests/large-program.ts';
import { startWithCards } from '../../../../tests/typing.ts';
import { openUnwatchedPage } from '../../../../tests/unwatched-page.ts';
import type { CompanyFile } from '../../../contract/records.ts';

type WindowPage = Window & { morvaneWindow: Record<string, (argument?: unknown) => unknown> };

const RUNS = 5;

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await startWithCards([]);
  const company = (await program.ask('getActiveDatabase')) as CompanyFile;
  await receiveOrders(company.database);
  await program.surface.close();
  const page = await openUnwatchedPage(/^Desktop: (\S+)$/m.exec(program.output())![1]!);
  row(
    '2,000 new orders: request to the drawn list',
    medianTime([await page.evaluate(openCenter, null)]),
    '1000 ms',
  );
  await page.evaluate(waitForAll, null);
  const again: number[] = [];
  for (let run = 0; run < RUNS; run += 1) again.push(await page.evaluate(openCenter, null));
  row('… once they have been read', medianTime(again), '1000 ms');
  const pauses: number[] = [];
  for (let run = 0; run < RUNS; run += 1) pauses.push(await page.evaluate(readAgain, null));
  row('… read again: longest pause of all windows', medianTime(pauses), '50 ms');
  await page.close();
  await program.close();
}

async function receiveOrders(database: string): Promise<void> {
  const server = await sharedTestServer();
  const pool = await new sql.ConnectionPool(server.config(database)).connect();
  const lines = Array.from({ length: 8 }, (_, index) => ({
    ...{ itemName: `مادة رقم ${index}`, unit: 'قطعة' },
    ...{ quantity: index + 1, unitPrice: 12.5, discount: 0, allowance: 0 },
  }));
  const photoDataUrl = `data:image/jpeg;base64,${'/9j/'.repeat(25_000)}`;
  const payload = JSON.stringify({ customerName: 'بقالة الندى', currency: 'USD', lines, photoDataUrl });
  const ids = JSON.stringify(Array.from({ length: 2000 }, (_, index) => String(index)));
  await pool
    .request()
    .input('payload', sql.NVarChar, payload)
    .input('ids', sql.NVarChar, ids)
    .query(
      `INSERT INTO sales_order_inbox (source_name, external_order_id, customer_name, currency_code, order_payload)
       SELECT N'auto-0123456789ab', id, N'بقالة الندى', N'USD', @payload FROM OPENJSON(@ids) WITH (id NVARCHAR(20) '$')`,
    );
  await pool.close();
}

/** In the surface. The window of the run before is closed first. */
async function openCenter(): Promise<number> {
  const frame = () => new Promise(requestAnimationFrame);
  const pageOf = (route: string) =>
    document.querySelector<HTMLIFrameElement>(`iframe[data-route="${route}"]:not([data-hidden])`)
      ?.contentWindow as WindowPage | undefined;
  while (pageOf('sales-order-inbox')) {
    void pageOf('sales-order-inbox')!.morvaneWindow.close!();
    await new Promise((done) => setTimeout(done, 500));
  }
  const start = performance.now();
  void pageOf('main')!.morvaneWindow.openSalesOrderInboxWindow!();
  while (!pageOf('sales-order-inbox')?.document.querySelector('.report tbody tr[id]')) await frame();
  return performance.now() - start;
}

/** The host reads what has come beside its other work. */
async function waitForAll(): Promise<void> {
  const main = document.querySelector<HTMLIFrameElement>('iframe[data-route="main"]')!;
  const { listSalesOrderInbox } = (main.contentWindow as WindowPage).morvaneWindow;
  while (!((await listSalesOrderInbox!({ withoutPhotos: true })) as { state?: string }).state)
    await new Promise((done) => setTimeout(done, 1000));
}

/** Coming back to the window reads its list, as the clock does. */
async function readAgain(): Promise<number> {
  const center = document.querySelector<HTMLIFrameElement>(
    'iframe[data-route="sales-order-inbox"]',
  )!.contentWindow!;
  await new Promise((done) => setTimeout(done, 2500));
  center.dispatchEvent(new Event('focus'));
  let longest = 0;
  for (let last = performance.now(), end = last + 1500; last < end;) {
    await new Promise((done) => setTimeout(done));
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  return longest;
}
