import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { clearCompanySchemaState } from '../data/prepared.ts';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import * as accounting from './accounting.ts';
import * as accounts from './accounts.ts';
import {
  bringCompanyFileUpToDate,
  companyTables,
  currentFingerprint,
  ensureCompleteCompanySchema,
  raiseLanguageLevel,
  SCHEMA_NUMBER,
} from './complete.ts';
import * as costing from './costing.ts';
import * as currencies from './currencies.ts';
import { isTable } from './engine/form.ts';
import * as inventoryMasters from './inventory-masters.ts';
import * as invoices from './invoices.ts';
import * as journal from './journal.ts';
import { ensureManagedViews } from './managed-views.ts';
import * as manufacturing from './manufacturing.ts';
import { COMPANY_SCHEMA_MIGRATIONS, renderCompanySchemaMigrationSql } from './migrations/migrations.ts';
import { prepareTables } from './engine/prepare-tables.ts';
import { appSettings } from './settings.ts';
import * as stockDocuments from './stock-documents.ts';
import { assertSqlServerClientStructure, auditSqlServerClient } from './structure-audit.ts';
import { appUsers, companyProfile } from './users.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany();
});
afterAll(() => company.close());

const versions = COMPANY_SCHEMA_MIGRATIONS.map(({ version }) => version);

test('an empty file lacks everything, and a new one passes its audit', async () => {
  const { databaseName } = company;
  const empty = await withCompanyClient(databaseName, auditSqlServerClient);
  expect(empty).toMatchObject({ healthy: false, foundTableCount: 0, indexCount: 0 });
  expect([empty.missingTables.length, empty.missingViews.length, empty.issues.length]).toEqual([44, 4, 48]);

  const audit = await withCompanyTransaction(databaseName, async (client) => {
    await ensureCompleteCompanySchema(client, databaseName);
    await ensureManagedViews(client);
    return assertSqlServerClientStructure(client);
  });
  expect(audit).toMatchObject({ foundTableCount: 44, managedViewCount: 4, issues: [] });
  const rows = await company.query('SELECT version FROM morvane_schema_versions ORDER BY version');
  expect(rows.map(({ version }) => version)).toEqual(versions);
});

test('a second pass finds nothing to change, and a current file costs one read', async () => {
  const { databaseName } = company;
  clearCompanySchemaState(databaseName);
  await withCompanyClient(databaseName, async (client) => {
    expect((await prepareTables(client, companyTables)).batches).toEqual([]);
    await ensureCompleteCompanySchema(client, databaseName);
  });
  clearCompanySchemaState(databaseName);
  expect(await bringCompanyFileUpToDate(databaseName)).toBe(false);
});

test.each([
  { level: 120, statements: 2 },
  { level: 150, statements: 1 },
])('a file at the language level $level takes $statements statements to read JSON', async (given) => {
  const query = vi.fn().mockResolvedValue({ rows: [{ compatibility_level: given.level }] });
  await raiseLanguageLevel({ query } as never);
  expect(query).toHaveBeenCalledTimes(given.statements);
});

test('a sign-in writes down the rates of cards that have no other, and leaves typed ones as they are', async () => {
  await company.query(`INSERT INTO currencies (currency_name, rate) VALUES (N'SYP', 14850), (N'TRY', 50);
INSERT INTO currency_rate_bulletins (currency_id, rate_date, equivalent_rate, exchange_rate)
SELECT id, '2020-01-01', 47.5, 0.0210526316 FROM currencies WHERE currency_name = N'TRY'`);
  for (let signIn = 0; signIn < 2; signIn += 1) await bringCompanyFileUpToDate(company.databaseName);
  expect(
    await company.query('SELECT equivalent_rate FROM currency_rate_bulletins ORDER BY equivalent_rate'),
  ).toEqual([{ equivalent_rate: 47.5 }, { equivalent_rate: 14850 }]);
});

test.each([
  ['a column', 'ALTER TABLE dbo.materials DROP COLUMN last_purchase_date'],
  ['the stamp of entries', 'DROP TRIGGER dbo.morvane_trg_journal_entries_fiscal'],
  ['a counter', 'DROP TRIGGER dbo.morvane_trg_connector_warehouses'],
  ['all counters', 'DROP TABLE dbo.morvane_connector_table_versions'],
  ['a counter of its own', 'DROP TRIGGER dbo.morvane_trg_derived_material_groups'],
  ['derived rows', 'DROP TABLE dbo.inventory_cost_movements'],
])('a current file gets %s back', async (_, loss) => {
  const { databaseName } = company;
  const count = () =>
    company.query('SELECT (SELECT COUNT(*) FROM sys.columns) + (SELECT COUNT(*) FROM sys.triggers) AS count');
  const before = await count();
  await company.query(`DELETE FROM morvane_derived_parts;
INSERT INTO morvane_derived_parts (part, is_proven, run_id) VALUES (N'costing', 1, N'x')`);
  await company.query(loss);
  expect(await bringCompanyFileUpToDate(databaseName)).toBe(true);
  // Whatever was derived meanwhile is looked at before the next report.
  const [costing] = await company.query('SELECT is_proven FROM morvane_derived_parts');
  expect(costing).toEqual({ is_proven: loss.includes('COLUMN') });
  expect(await count()).toEqual(before);
  expect(await bringCompanyFileUpToDate(databaseName)).toBe(false);
});

test('whoever changes what a company file holds raises the number of the schema, and notes both here', () => {
  expect([SCHEMA_NUMBER, currentFingerprint()]).toEqual([3, 'e7UIPrRS4ev3UJ7A1sDSqUeJM4YKi5Kf5FLcPcRlaUY']);
});

test('an older program leaves the file of a newer one as it is', async () => {
  const { databaseName } = company;
  const columns = () =>
    company.query(
      `SELECT column_name FROM information_schema.columns WHERE table_name = 'morvane_inventory_balances_v'`,
    );
  await company.query('ALTER VIEW dbo.morvane_inventory_balances_v AS SELECT 1 AS newer');
  const open = async (version: string) => {
    await company.query('UPDATE morvane_file_versions SET fingerprint = $1', [`${version} other tables`]);
    clearCompanySchemaState(databaseName);
    return bringCompanyFileUpToDate(databaseName);
  };
  expect(await open(String(SCHEMA_NUMBER + 1))).toBe(false);
  expect(await columns()).toEqual([{ column_name: 'newer' }]);
  expect(await open('0.1.0')).toBe(true);
  expect((await columns()).length).toBeGreaterThan(1);
});

test('entries carry the fiscal period of their date, and every change is counted', async () => {
  const counter = async (): Promise<unknown> => {
    const [row] = await company.query(
      `SELECT CAST(change_version AS INT) AS version FROM morvane_connector_table_versions WHERE table_name = 'journal_entries'`,
    );
    return row?.version;
  };
  const year = new Date().getFullYear();
  expect(await counter()).toBe(0);
  await company.query(
    `INSERT INTO journal_entries (entry_number, entry_date) VALUES (N'1', '${year}-02-28'), (N'2', '1999-01-01')`,
  );
  const rows = await company.query(
    `SELECT e.entry_number, y.year_code, p.period_number, b.branch_code FROM journal_entries AS e
       LEFT JOIN fiscal_years AS y ON y.id = e.fiscal_year_id LEFT JOIN fiscal_periods AS p ON p.id = e.fiscal_period_id
       LEFT JOIN branches AS b ON b.id = e.branch_id ORDER BY e.id`,
  );
  expect(rows).toEqual([
    { entry_number: '1', year_code: String(year), period_number: 2, branch_code: 'MAIN' },
    { entry_number: '2', year_code: null, period_number: null, branch_code: 'MAIN' },
  ]);
  // One statement, and the stamp that follows it.
  expect(await counter()).toBe(2);
});

test('the views add up entries in the base currency', async () => {
  await company.query(
    `INSERT INTO account_cards (account_number, account_name) VALUES (N'131', N'الصندوق'), (N'41', N'المبيعات')`,
  );
  await company.query(
    `INSERT INTO journal_entry_lines (entry_id, line_no, account_id, exchange_rate, debit, credit)
     SELECT e.id, a.id, a.id, 0.5, CASE a.account_number WHEN N'131' THEN 300 ELSE 0 END, CASE a.account_number WHEN N'41' THEN 300 ELSE 0 END
     FROM journal_entries AS e CROSS JOIN account_cards AS a WHERE e.entry_number = N'1'`,
  );
  await company.query(
    `INSERT INTO party_details (account_id, party_code) SELECT id, N'' FROM account_cards WHERE account_number = N'131'`,
  );
  expect(
    await company.query(
      'SELECT account_number, balance FROM morvane_vw_account_balances ORDER BY account_number',
    ),
  ).toEqual([
    { account_number: '131', balance: 300 * 0.5 },
    { account_number: '41', balance: -300 * 0.5 },
  ]);
  expect(
    await company.query('SELECT party_code, party_name, balance FROM morvane_vw_party_balances'),
  ).toEqual([{ party_code: '131', party_name: 'الصندوق', balance: 150 }]);
  expect(
    await company.query('SELECT entry_type, debit FROM morvane_journal_lines_v WHERE debit > 0'),
  ).toEqual([{ entry_type: 'journal', debit: 300 }]);
});

test('the script for sqlcmd brings a file without migrations to the same state, and may run again', async () => {
  const other = await openTestCompany();
  try {
    const own = [
      accounting,
      accounts,
      costing,
      currencies,
      inventoryMasters,
      invoices,
      journal,
      manufacturing,
      stockDocuments,
    ];
    const tables = [
      ...own.flatMap((area) => Object.values(area)).filter(isTable),
      appSettings,
      appUsers,
      companyProfile,
    ];
    await withCompanyClient(other.databaseName, (client) => prepareTables(client, tables));
    const batches = renderCompanySchemaMigrationSql().split('\nGO\n');
    expect(batches).toHaveLength(versions.length + 2);
    for (const round of [1, 2]) {
      for (const batch of batches) await other.query(batch);
      const [row] = await other.query('SELECT COUNT(*) AS count FROM morvane_schema_versions');
      expect([round, row]).toEqual([round, { count: versions.length }]);
    }
    const columns =
      'SELECT table_name, column_name, data_type, is_nullable FROM information_schema.columns ORDER BY table_name, column_name';
    const names = (rows: Record<string, unknown>[]) =>
      rows
        .filter(
          ({ table_name: name, column_name: column }) =>
            column !== 'revision' &&
            !/^morvane_(sync|change|file)/.test(String(name)) &&
            !String(name).endsWith('_v'),
        )
        .map((row) => Object.values(row).join(' '));
    expect(names(await other.query(columns))).toEqual(names(await company.query(columns)));
  } finally {
    await other.close();
  }
});
