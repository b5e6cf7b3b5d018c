/** A chart of 20,000 accounts: from the request to the drawn tree, and from a typed letter to what it finds. */
import sql from 'mssql';
import { sharedTestServer } from '../../../../platform/sqlserver/testing.ts';
import { startProgram, type TestProgram } from '../../../../tests/program.ts';
import { openUnwatchedPage } from '../../../../tests/unwatched-page.ts';
import type { NewCompany } from '../../../contract/company.ts';

const RUNS = 5;

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await startProgram();
  await fillChart(await signIn(program));
  await program.surface.close();
  const page = await openUnwatchedPage(/^Desktop: (\S+)$/m.exec(program.output())![1]!);
  const times: [opening: number, search: number][] = [];
  for (let run = 0; run < RUNS; run += 1) times.push(await page.evaluate(openAndSearch, 'حساب 1'));
  row('20,000 accounts: request to the drawn directory', show(times.map(([opening]) => opening)), '500 ms');
  row('20,000 accounts: typed text to what it finds', show(times.map(([, search]) => search)), '100 ms');
  await page.close();
  await program.close();
}

/** Runs in the surface, and ends each time with the picture that shows the first rows. */
async function openAndSearch(text: string): Promise<[opening: number, search: number]> {
  type WindowPage = Window & { morvaneWindow: Record<string, () => unknown> };
  const pageOf = (route: string) =>
    document.querySelector<HTMLIFrameElement>(`iframe[data-route="${route}"]:not([data-hidden])`)
      ?.contentWindow as WindowPage | undefined;
  const rowsIn = async (pane: string) => {
    const start = performance.now();
    do await new Promise(requestAnimationFrame);
    while (!pageOf('account-directory')?.document.querySelector(`.directory > ${pane} [role="treeitem"]`));
    return performance.now() - start;
  };
  while (!pageOf('main')?.morvaneWindow) await new Promise(requestAnimationFrame);
  void pageOf('main')!.morvaneWindow.openAccountDirectoryWindow!();
  const opening = await rowsIn('.panel:first-child');

  const directory = pageOf('account-directory')!;
  const input = directory.document.querySelector('input')!;
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(input), 'value')!.set!.call(input, text);
  input.dispatchEvent(new Event('input', { bubbles: true }));
  const search = await rowsIn('.panel--grow');
  void directory.morvaneWindow.close!();
  await new Promise((done) => setTimeout(done, 500));
  return [opening, search];
}

async function signIn(program: TestProgram): Promise<string> {
  const password = 'secret-1';
  const company: NewCompany = {
    descriptiveName: 'شركة كبيرة',
    adminUser: 'admin',
    adminPassword: password,
    adminPasswordCheck: password,
    currencyData: { currencyName: 'USD' } as NewCompany['currencyData'],
  };
  const creating = program.ask('createCompany', company);
  await program.surface.getByRole('alertdialog').getByRole('button', { name: 'فهمت' }).click();
  const created = (await creating) as { company: { database: string } };
  await program.ask('verifyPassword', { database: created.company, username: 'admin', password });
  return created.company.database;
}

/** 200 groups of 100 accounts. */
async function fillChart(database: string): Promise<void> {
  const server = await sharedTestServer();
  const pool = await new sql.ConnectionPool(server.config(database)).connect();
  for (let group = 1000; group < 1200; group += 1) {
    const accounts = Array.from({ length: 99 }, (_, index) => {
      return `('9${group}${index + 1}', N'حساب ${group}-${index}', N'مجموعة ${group}', N'الميزانية', N'USD')`;
    });
    await pool.request().query(
      `INSERT INTO account_cards (account_number, account_name, parent_account_name, final_account_name, currency_name)
       VALUES ('9${group}', N'مجموعة ${group}', N'', N'الميزانية', N'USD'), ${accounts.join(',')}`,
    );
  }
  await pool.close();
}

const show = (times: number[]): string =>
  `${times.sort((left, right) => left - right)[times.length >> 1]!.toFixed(0)} ms`;
