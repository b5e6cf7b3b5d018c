/** 20,000 accounts and materials: from the request to what is drawn, and from a typed letter to what it finds. */
import sql from 'mssql';
import { sharedTestServer } from '../../../../platform/sqlserver/testing.ts';
import { startProgram, type TestProgram } from '../../../../tests/program.ts';
import { measureReport } from '../../../../tests/opened-report.ts';
import { measureList } from '../../../../tests/searched-list.ts';
import { openUnwatchedPage } from '../../../../tests/unwatched-page.ts';
import type { NewCompany } from '../../../contract/company.ts';

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await startProgram();
  await fillFile(await signIn(program));
  // Their costs are worked out with the first report.
  await program.ask('getInventoryCostValuation', {});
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
  const stock = await measureReport(page, {
    route: 'warehouse-stock',
    request: 'openWarehouseStockWindow',
    argument: { warehouseId: 1, warehouseNumber: '1', warehouseName: 'الرئيسي' },
  });
  row('20,000 materials: request to their drawn stock', stock.opening, '1000 ms');
  row('… all windows stand still meanwhile', stock.stopped, '50 ms');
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

/** 200 groups of 100 accounts, and 20,000 materials with some stock. */
async function fillFile(database: string): Promise<void> {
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
  await pool
    .request()
    .query(`INSERT INTO warehouses (warehouse_number, warehouse_name) VALUES (N'1', N'الرئيسي')`);
  for (let entry = 1; entry <= 20; entry += 1) {
    const numbers = Array.from({ length: 1000 }, (_, index) => entry * 1000 + index);
    await pool.request().query(
      `INSERT INTO materials (material_number, material_name, unit_name)
       VALUES ${numbers.map((number) => `(N'${number}', N'مادة ${number}', N'قطعة')`).join()};
       INSERT INTO beginning_inventory_entries (entry_number, warehouse_id, warehouse_name, entry_date)
       SELECT N'BI-${entry}', id, warehouse_name, '2026-01-01' FROM warehouses WHERE warehouse_number = N'1';
       INSERT INTO beginning_inventory_lines (entry_id, line_no, item_name, material_id, unit_name, quantity, stock_quantity, cost, line_total)
       SELECT (SELECT MAX(id) FROM beginning_inventory_entries), ROW_NUMBER() OVER (ORDER BY id), material_name, id, unit_name, 5, 5, 2, 10
       FROM materials WHERE CAST(material_number AS INT) BETWEEN ${numbers[0]} AND ${numbers.at(-1)};`,
    );
  }
  await pool.close();
}
