/** A chart of 20,000 accounts: from the request to the drawn tree, and from a typed letter to what it finds. */
import sql from 'mssql';
import { sharedTestServer } from '../../../../platform/sqlserver/testing.ts';
import { startProgram, type TestProgram } from '../../../../tests/program.ts';
import type { NewCompany } from '../../../contract/company.ts';

const RUNS = 5;

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await startProgram();
  await fillChart(await signIn(program));
  const openings: number[] = [];
  const searches: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    const start = performance.timeOrigin + performance.now();
    await program.ask('openAccountDirectoryWindow');
    const directory = await program.window('account-directory');
    openings.push((await directory.evaluate(rowsDrawn, '.panel:first-child')) - start);

    const typed = await directory.evaluate('performance.timeOrigin + performance.now()');
    await directory.locator('input').fill('حساب 1');
    searches.push((await directory.evaluate(rowsDrawn, '.panel--grow')) - (typed as number));
    await directory.evaluate('void morvaneWindow.close()');
    await program.surface.waitForTimeout(500);
  }
  row('20,000 accounts: request to the drawn directory', show(openings), '500 ms');
  row('20,000 accounts: typed text to what it finds', show(searches), '100 ms');
  await program.close();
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

/** Runs in the page; answers the time of its picture with the first rows. */
async function rowsDrawn(pane: string): Promise<number> {
  do await new Promise(requestAnimationFrame);
  while (!document.querySelector(`.directory > ${pane} [role="treeitem"]`));
  return performance.timeOrigin + performance.now();
}

const show = (times: number[]): string =>
  `${times.sort((left, right) => left - right)[times.length >> 1]!.toFixed(0)} ms`;
