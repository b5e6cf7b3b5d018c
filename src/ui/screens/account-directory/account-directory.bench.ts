/** A chart of 20,000 accounts: from the request to the drawn tree, and from a typed letter to what it finds. */
import sql from 'mssql';
import { sharedTestServer } from '../../../../platform/sqlserver/testing.ts';
import { startProgram, type TestProgram } from '../../../../tests/program.ts';
import { measureReport } from '../../../../tests/opened-report.ts';
import { measureList } from '../../../../tests/searched-list.ts';
import { openUnwatchedPage } from '../../../../tests/unwatched-page.ts';
import type { NewCompany } from '../../../contract/company.ts';

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await startProgram();
  await fillChart(await signIn(program));
  await program.surface.close();
  const page = await openUnwatchedPage(/^Desktop: (\S+)$/m.exec(program.output())![1]!);
  const { opening, search } = await measureList(page, {
    route: 'account-directory',
    request: 'openAccountDirectoryWindow',
    rows: '.directory > .panel:first-child [role="treeitem"]',
    found: '.directory > .panel--grow [role="treeitem"]',
    text: 'حساب 1',
  });
  row('20,000 accounts: request to the drawn directory', opening, '500 ms');
  row('20,000 accounts: typed text to what it finds', search, '100 ms');
  const { opening: drawn, stopped } = await measureReport(page, {
    route: 'customer-balances',
    request: 'openCustomerBalancesWindow',
    argument: {},
  });
  row('20,000 customers: request to their drawn balances', drawn, '1000 ms');
  row('… all windows stand still meanwhile', stopped, '50 ms');
  await page.close();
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
      return `('9${group}${index + 1}', N'حساب ${group}-${index}', N'مجموعة ${group}', N'الميزانية', N'USD', 'customer')`;
    });
    await pool.request().query(
      `INSERT INTO account_cards (account_number, account_name, parent_account_name, final_account_name, currency_name, party_type)
       VALUES ('9${group}', N'مجموعة ${group}', N'', N'الميزانية', N'USD', ''), ${accounts.join(',')}`,
    );
  }
  await pool.close();
}
