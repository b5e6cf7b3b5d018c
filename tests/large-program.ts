/**
 * For benches of windows: the whole program with the large company file open (see large-company.ts), in a browser whose
 * messages nobody notes down.
 *
 *   const program = await openLargeProgram();
 *   await program.page.evaluate(run, argument);     // in the surface, with the main window open
 *   await program.timeOpening('sales-invoice', 'openSalesInvoiceWindow');     // "90 ms" until it takes keys
 *   await program.close();
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sql from 'mssql';
import type { RequestName } from '../src/contract/bridge.ts';
import type { WindowRoute } from '../src/contract/screens.ts';
import { CATALOG_DATABASE } from '../src/data/server/settings.ts';
import { bringCompanyFileUpToDate } from '../src/schema/complete.ts';
import { openTestCompany } from './company.ts';
import { startProgram } from './program.ts';
import { openUnwatchedPage } from './unwatched-page.ts';

const RUNS = 5;

export const medianTime = (times: readonly number[]): string =>
  `${times.toSorted((left, right) => left - right)[times.length >> 1]!.toFixed(0)} ms`;

export async function openLargeProgram() {
  const company = await openTestCompany({ large: true });
  const { databaseName } = company;
  await bringCompanyFileUpToDate(databaseName);
  const program = await startProgram();
  await program.ask('listCompanies');
  const pool = await new sql.ConnectionPool(company.server.config(CATALOG_DATABASE)).connect();
  await pool.request().query(
    `DELETE FROM morvane_companies WHERE database_name = N'${databaseName}';
INSERT INTO morvane_companies (descriptive_name, file_location, database_name, provider, currency_name)
     VALUES (N'شركة كبيرة', N'', N'${databaseName}', N'SQL Server', N'USD')`,
  );
  await pool.close();
  // Each sign-in makes a backup, which would take part in what is measured. Here it finds no folder.
  writeFileSync(join(program.userData, 'automatic-backups'), '');
  const signingIn = program.ask('verifyPassword', {
    database: { database: databaseName },
    username: 'admin',
    password: '',
  }) as Promise<{ ok: boolean; error?: string }>;
  await program.surface.getByRole('alertdialog').getByRole('button', { name: 'فهمت' }).click();
  const answer = await signingIn;
  if (!answer.ok) throw new Error(answer.error);
  await program.surface.close();
  const page = await openUnwatchedPage(/^Desktop: (\S+)$/m.exec(program.output())![1]!);
  return {
    page,
    query: company.query,
    async timeOpening(route: WindowRoute, request: RequestName): Promise<string> {
      const times: number[] = [];
      for (let run = 0; run < RUNS; run += 1) times.push(await page.evaluate(openWindow, [route, request]));
      return medianTime(times);
    },
    async close() {
      await page.close();
      await program.close();
      await company.close();
    },
  };
}

type WindowPage = Window & { morvaneWindow: Record<string, (argument?: unknown) => unknown> };

/** Runs in the surface. */
async function openWindow([route, request]: readonly [string, string]): Promise<number> {
  const frame = () => new Promise(requestAnimationFrame);
  const pageOf = (name: string) =>
    document.querySelector<HTMLIFrameElement>(`iframe[data-route="${name}"]:not([data-hidden])`)
      ?.contentWindow as WindowPage | undefined;
  while (!pageOf('main')?.morvaneWindow) await frame();
  await new Promise((done) => setTimeout(done, 1500));
  const start = performance.now();
  void pageOf('main')!.morvaneWindow[request]!();
  while (!pageOf(route)?.document.activeElement?.matches('input')) await frame();
  const time = performance.now() - start;
  void pageOf(route)!.morvaneWindow.close!();
  return time;
}
