import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { clearCompanySchemaState } from '../data/prepared.ts';
import { deleteSqlServerDocument } from '../data/saving/save-path.ts';
import { closeCompanyPool } from '../data/server/runtime.ts';
import { breakEverywhere } from '../documents/testing/break-everywhere.ts';
import { credit, debit, saveEntry } from '../documents/testing/entries.ts';
import { line, saveInvoiceOf } from '../documents/testing/invoices.ts';
import { saveMaterial } from '../masters/testing/cards.ts';
import {
  FILE_MAINTENANCE_OPERATION_IDS as ids,
  type FileMaintenanceOperationId,
} from '../shared/maintenance-operations.ts';
import { createEncryptedBackup, restoreEncryptedBackup } from './backup/files.ts';
import { runFileMaintenanceOperation } from './file-maintenance.ts';
import { breakIndex } from './testing/damage.ts';
import {
  contextOf,
  fillSmallCompany,
  readContents,
  readFigures,
  type Contents,
} from './testing/small-company.ts';

let company: TestCompany;
let backup = { file: '', source: '' };
let sound: Contents;

beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await fillSmallCompany(company);
  const [files] = await company.query('SELECT name FROM sys.database_files WHERE type = 0');
  backup = { file: join(company.server.folder, 'sound.bak'), source: String(files!.name) };
  await company.server.backUp(company.databaseName, backup.file);
  sound = await readContents(company);
});
afterAll(() => company.close());

/** As it was after the last document. */
async function restoreSoundFile(): Promise<void> {
  const { server, databaseName } = company;
  await closeCompanyPool(databaseName);
  await server.dropDatabase(databaseName);
  await server.restore(backup.file, backup.source, databaseName);
  clearCompanySchemaState(databaseName);
}

const run = (id: FileMaintenanceOperationId) => runFileMaintenanceOperation(id, contextOf(company));

const rebuild = () => withCompanyTransaction(company.databaseName, contextOf(company).rebuildAccounting);

// ── a sound file ─────────────────────────────────────────────────────────────────────────────────────────────

/** These write also where nothing is wrong: new numbers, columns of their own, or no derived rows until the next look. */
const changing: readonly FileMaintenanceOperationId[] = [
  'add-expiry-date',
  'change-confidentiality',
  'fixed-weighted-average',
  'merge-cash-invoices',
  'remove-automatic-postings',
  'renumber-journal-vouchers',
  'renumber-invoices',
];

test('in a sound file audits find nothing, repairs change nothing, and all others leave the figures', async () => {
  for (const id of ids.filter((one) => one !== 'create-clean-file' && !changing.includes(one))) {
    const { healthy = true, issueCount = 0 } = await run(id);
    expect({ id, healthy, issueCount }).toEqual({ id, healthy: true, issueCount: 0 });
    expect(await readContents(company), id).toEqual(sound);
  }
  for (const id of changing) {
    await run(id);
    await rebuild();
    expect(readFigures(await readContents(company)), id).toEqual(readFigures(sound));
  }
});

// ── each with the fault that it is there for ─────────────────────────────────────────────────────────────────

const localStore = () => contextOf(company).localDatabase;
const one = async (statement: string): Promise<unknown> =>
  Object.values((await company.query(statement))[0]!)[0];
const all = async (statement: string): Promise<unknown[][]> =>
  (await company.query(statement)).map(Object.values);

/** Lines: number, account, equivalent rate, exchange rate, debit, credit. */
const addEntry = (number: string, lines: string) =>
  company.query(`INSERT INTO journal_entries (entry_number, entry_date) VALUES (N'${number}', '2026-03-15');
INSERT INTO journal_entry_lines (entry_id, line_no, account_name, equivalent_rate, exchange_rate, debit, credit)
SELECT e.id, l.* FROM journal_entries AS e CROSS JOIN (VALUES ${lines}) AS l (n, a, q, x, d, c) WHERE e.entry_number = N'${number}'`);

/** A piece after the purchases, of which the tea in the other warehouse knows nothing. */
const TEA = (18 * 3 + 24 * 4) / (18 + 24);
const SUGAR = (60 * 2 + (20 * 100) / 40) / (60 + 20);

interface Fault {
  id: FileMaintenanceOperationId;
  fault: () => unknown;
  result?: object;
  /** The file is as it was before the fault. */
  mends?: true;
  /** What is to be seen in the file afterwards. */
  seen?: () => Promise<unknown>;
  is?: unknown;
}

const faults: readonly Fault[] = [
  {
    id: 'reindex-files',
    fault: () => breakIndex(company.server.folder, company.databaseName),
    seen: () => run('inspect-physical-file-structure'),
    is: expect.objectContaining({ healthy: true }),
  },
  {
    id: 'inspect-physical-file-structure',
    fault: () => breakIndex(company.server.folder, company.databaseName),
    result: { healthy: false, suspectPageCount: 0, details: [expect.stringContaining('missing from index')] },
  },
  {
    id: 'audit-file-structure',
    fault: () => company.query('DROP TABLE material_groups'),
    result: { healthy: false, issueCount: 1, issues: ['جدول مفقود: material_groups'] },
  },
  {
    id: 'update-default-views',
    fault: () => company.query('DROP VIEW morvane_invoice_headers_v'),
    seen: () => one('SELECT COUNT(*) FROM morvane_invoice_headers_v'),
    is: 7,
  },
  {
    id: 'update-database',
    fault: () => company.query('DROP TABLE material_customer_prices'),
    result: { healthy: true },
    seen: () => one('SELECT COUNT(*) FROM material_customer_prices'),
    is: 0,
  },
  {
    id: 'rebuild-relations',
    fault: () =>
      company.query(`ALTER TABLE transfer_operation_lines NOCHECK CONSTRAINT ALL;
ALTER TABLE sales_invoice_lines NOCHECK CONSTRAINT ALL;
INSERT INTO transfer_operation_lines (operation_id, line_no) VALUES (99, 1)`),
    result: { issueCount: 1, details: [expect.stringContaining(`[operation_id] = '99'`)] },
    seen: () =>
      all('SELECT DISTINCT OBJECT_NAME(parent_object_id) FROM sys.foreign_keys WHERE is_disabled = 1'),
    is: [['transfer_operation_lines']],
  },
  {
    id: 'add-expiry-date',
    fault: () => undefined,
    seen: () => all('SELECT DISTINCT expiry_date FROM sales_invoice_lines'),
    is: [[null]],
  },
  {
    id: 'compact-database',
    fault: () =>
      company.query(`CREATE TABLE large (text NVARCHAR(4000));
INSERT INTO large SELECT REPLICATE(N'x', 4000) FROM sys.columns; DROP TABLE large`),
    seen: async () => (await one('SELECT SUM(size) FROM sys.database_files')) as number,
    is: expect.toSatisfy((pages: number) => pages < 500),
  },
  {
    id: 'clear-temporary-tables',
    fault: () =>
      localStore()
        .exec(`INSERT INTO local_sync_operations VALUES ('1', '', '', '', 'synced', '', ''), ('2', '', '', '', 'pending', '', '');
INSERT INTO local_id_mappings VALUES (' ', ''), ('3', '')`),
    result: { deletedRowCount: 2 },
    seen: () =>
      Promise.resolve(
        localStore()
          .prepare('SELECT id FROM local_sync_operations UNION SELECT mapping_key FROM local_id_mappings')
          .pluck()
          .all(),
      ),
    is: ['2', '3'],
  },
  {
    id: 'audit-account-balances',
    fault: async () => {
      await addEntry('balanced', `(1, N'131', 1, 1, 100, 0), (2, N'132', 40, 0.025, 0, 4000)`);
      await addEntry('unbalanced', `(1, N'131', 1, 1, 100, 0), (2, N'132', 40, 0.025, 0, 100)`);
      await company.query('UPDATE accounting_auto_posting_lines SET base_debit = base_debit + 1');
    },
    result: { healthy: false, details: ['سند قيد غير متوازن: 6'] },
  },
  {
    id: 'audit-parity-rates',
    fault: () =>
      company.query(`UPDATE sales_invoices SET equivalent_rate = 20, exchange_rate = 0.05, total_base = total * 0.05
WHERE currency_name = N'TRY';
UPDATE journal_entries SET equivalent_rate = 20, exchange_rate = 0.05 WHERE voucher_type = N'receipt';
UPDATE journal_entry_lines SET equivalent_rate = 20, exchange_rate = 0.05 WHERE entry_id = 1`),
    result: { updatedRowCount: 2 },
    mends: true,
  },
  {
    id: 'rebuild-currency-bulletin',
    fault: () =>
      company.query(`DELETE FROM currency_rate_bulletins WHERE rate_date = '2026-03-01';
UPDATE sales_invoices SET currency_name = N'TRY', equivalent_rate = 50, exchange_rate = 0.02 WHERE id = 1;
UPDATE sales_invoices SET currency_name = N'TRY' WHERE id = 3`),
    result: { insertedRowCount: 1 },
    seen: () =>
      all(
        `SELECT equivalent_rate, exchange_rate FROM currency_rate_bulletins WHERE rate_date = '2026-03-01'`,
      ),
    is: [[50, 0.02]],
  },
  {
    id: 'change-confidentiality',
    fault: () =>
      company.query(
        `ALTER TABLE materials ADD confidentiality_level INT; EXEC(N'UPDATE materials SET confidentiality_level = -id WHERE id = 1')`,
      ),
    result: { changedTableCount: 8, updatedRowCount: 2 },
    seen: () => all('SELECT DISTINCT confidentiality_level FROM materials'),
    is: [[0]],
  },
  {
    id: 'audit-files',
    fault: async () => {
      await addEntry('unbalanced', `(1, N'131', 1, 1, 100, 0)`);
      await company.query(`DROP VIEW morvane_journal_lines_v; ALTER TABLE transfer_operation_lines NOCHECK CONSTRAINT ALL;
INSERT INTO transfer_operation_lines (operation_id, line_no) VALUES (99, 1)`);
    },
    result: { healthy: false, issueCount: 3 },
  },
  {
    id: 'generate-postings',
    fault: () => company.query(`DELETE FROM accounting_auto_postings WHERE source_type = N'sales_invoice'`),
    mends: true,
  },
  {
    id: 'post-journal-vouchers',
    fault: () =>
      company.query(`DELETE FROM accounting_invoice_settlements;
UPDATE accounting_invoice_balances SET paid_base = 0, remaining_base = total_base, status = N'unpaid';
UPDATE journal_entries SET posting_status = N'draft' WHERE id = 1;
UPDATE opening_entries SET posting_status = N'draft'`),
    mends: true,
  },
  {
    id: 'regenerate-journal-vouchers',
    fault: () =>
      company.query('UPDATE accounting_auto_posting_lines SET account_id = 1, base_debit = base_debit * 2'),
    mends: true,
  },
  {
    id: 'regenerate-cost-postings',
    fault: () =>
      company.query(
        'UPDATE inventory_cost_movements SET unit_cost_base = 1; DELETE FROM inventory_cost_balances',
      ),
    mends: true,
  },
  {
    id: 'reprice-invoices',
    fault: () => company.query('UPDATE sales_invoice_lines SET unit_cost = 1, net_profit = 0'),
    result: { updatedRowCount: 3 },
    mends: true,
  },
  {
    id: 'remove-automatic-postings',
    // A foreign invoice of an older program, whose rate only its lock remembers.
    fault: () =>
      company.query(`UPDATE sales_invoices SET equivalent_rate = 1, exchange_rate = 1 WHERE currency_name = N'TRY';
UPDATE currency_rate_bulletins SET equivalent_rate = 50, exchange_rate = 0.02;
INSERT INTO accounting_auto_postings (source_type, source_id, posting_date, currency_name, base_currency_name, exchange_rate)
VALUES (N'sales_invoice', 99, '2026-03-01', N'USD', N'USD', 1)`),
    result: { clearedTableCount: 7 },
    seen: async () => {
      const left = await one('SELECT COUNT(*) FROM accounting_auto_postings');
      await rebuild();
      const { accounting_auto_posting_lines: lines } = readFigures(await readContents(company));
      return { left, lines };
    },
    is: expect.toSatisfy(
      ({ left, lines }) =>
        left === 0 && String(lines) === String(readFigures(sound).accounting_auto_posting_lines),
    ),
  },
  {
    id: 'renumber-journal-vouchers',
    fault: () => addEntry('1000', `(1, N'131', 1, 1, 5, 0), (2, N'132', 1, 1, 0, 5)`),
    result: { updatedRowCount: 6, changedTableCount: 2 },
    seen: () => all('SELECT entry_number, entry_date FROM journal_entries ORDER BY entry_number'),
    is: [
      ['JE-0001', '2026-03-05'],
      ['JE-0002', '2026-03-15'],
      ['JE-0003', '2026-04-02'],
      ['JE-0004', '2026-04-02'],
      ['RV-0001', '2026-04-01'],
    ],
  },
  {
    id: 'renumber-invoices',
    fault: () => deleteSqlServerDocument('sales-invoice', 2),
    result: { updatedRowCount: 6, changedTableCount: 4 },
    seen: () =>
      all(`SELECT i.invoice_number AS own, p.source_number AS ledger, m.source_number AS stock, b.invoice_number AS balance FROM sales_invoices AS i
JOIN accounting_auto_postings AS p ON p.source_type = N'sales_invoice' AND p.source_id = i.id
JOIN inventory_cost_movements AS m ON m.source_type = N'sale' AND m.source_id = i.id
JOIN accounting_invoice_balances AS b ON b.invoice_type = N'sales_invoice' AND b.invoice_id = i.id ORDER BY i.id`),
    is: ['SI-0001', 'SI-0002'].map((number) => [number, number, number, number]),
  },
  {
    id: 'rebuild-aging',
    fault: () => company.query('UPDATE accounting_invoice_balances SET remaining_base = 0'),
    result: { openBalanceCount: 3 },
    seen: () => all('SELECT DISTINCT age_bucket FROM morvane_party_aging_v'),
    is: [['90+']],
  },
  {
    id: 'fixed-weighted-average',
    fault: () => undefined,
    result: { updatedMaterialCount: 2 },
    seen: () => all('SELECT fixed_weighted_average_cost FROM materials ORDER BY id'),
    // Opened, bought, given back and produced; what went to the other warehouse came in once.
    is: [
      [expect.closeTo((30 * 3 + 24 * 4 + 12 * TEA + 12 * SUGAR) / (30 + 24 + 12 + 1), 5)],
      [expect.closeTo(SUGAR, 5)],
    ],
  },
  {
    id: 'audit-item-balances-prices',
    fault: async () => {
      await company.query(`UPDATE purchase_invoice_lines SET quantity = 0, stock_quantity = 0;
UPDATE beginning_inventory_lines SET quantity = 5, stock_quantity = 5 WHERE material_id = 1`);
      await saveMaterial({
        materialNumber: 'M3',
        materialName: 'بن',
        unit2Name: 'كيس',
        unit2Factor: '1,000',
      });
      await company.query(
        `UPDATE materials SET unit3_name = N'صندوق', unit3_factor = N'abc' WHERE material_number = N'M3'`,
      );
    },
    result: { healthy: false, details: ['رصيد سالب: شاي / الرئيسي = -23', 'معامل وحدة غير صالح: M3 بن'] },
  },
  {
    id: 'merge-cash-invoices',
    fault: async () => {
      const form = { paymentType: 'Cash', invoiceDate: '2026-03-01', rows: [line('شاي', 1, 10)] };
      await saveInvoiceOf('sales-invoice', form);
    },
    result: { groupCount: 1 },
    seen: () => all('SELECT invoice_type, invoice_count, total FROM accounting_cash_invoice_groups'),
    is: [['sales', 2, 5 * 9 + 10]],
  },
  {
    id: 'audit-previous-year-item-prices',
    fault: async () => {
      const ended = `UPDATE fiscal_years SET date_from = '2025-01-01', date_to = '2025-12-31'`;
      const ofOthers = `${ended}; UPDATE materials SET created_at = SYSUTCDATETIME()`;
      for (const [name, change] of [
        ['MorDb000', ended],
        ['MorDb0005', ofOthers],
      ] as const) {
        await company.server.restore(backup.file, backup.source, name);
        await withCompanyClient(name, (client) => client.query(change));
      }
      await saveMaterial({ materialNumber: 'M3', materialName: 'بن' });
    },
    result: {
      previousDatabaseName: 'MorDb000',
      updatedMaterialCount: 2,
      issueCount: 1,
      details: ['1 مادة لا يوجد لها سعر في الملف السابق.'],
    },
    seen: () => all('SELECT previous_year_cost FROM materials ORDER BY id'),
    // The piece that was bought is returned at its own price.
    is: [
      [expect.closeTo((30 * 3 + 12 * 4 - 5 * TEA + 12 * SUGAR) / (30 + 12 - 5 + 1), 5)],
      [expect.closeTo(SUGAR, 5)],
      [null],
    ],
  },
];

describe('each operation sees to the fault that it is there for', () => {
  beforeEach(restoreSoundFile);
  test.each(faults)('$id', async ({ id, fault, result, mends, seen, is }) => {
    await fault();
    expect(await run(id)).toMatchObject(result ?? {});
    if (mends) expect(readFigures(await readContents(company))).toEqual(readFigures(sound));
    if (seen) expect(await seen()).toEqual(is);
  });
});

// ── all or nothing, beside others ────────────────────────────────────────────────────────────────────────────

describe('an operation that fails leaves the file as it was', () => {
  const writing = changing.concat('audit-parity-rates', 'rebuild-currency-bulletin', 'rebuild-aging');

  test('at whatever statement', async () => {
    await restoreSoundFile();
    await company.query(`UPDATE sales_invoices SET equivalent_rate = 20, exchange_rate = 0.05 WHERE currency_name = N'TRY';
UPDATE currency_rate_bulletins SET rate_date = DATEADD(YEAR, -9, rate_date) WHERE rate_date = '2026-03-01'`);
    const { rebuildAccounting: _rebuild, ...context } = contextOf(company);
    for (const id of writing) {
      const { breaks } = await breakEverywhere(
        () => runFileMaintenanceOperation(id, context),
        () => readContents(company),
      );
      expect(breaks, id).toBeGreaterThan(2);
    }
  });

  test('also when the books can not be rebuilt at the end', async () => {
    await restoreSoundFile();
    await company.query(
      `UPDATE sales_invoices SET equivalent_rate = 20, exchange_rate = 0.05 WHERE currency_name = N'TRY'`,
    );
    const before = await readContents(company);
    const rebuildAccounting = () => Promise.reject(new Error('انقطع'));
    for (const id of ['audit-parity-rates', 'renumber-journal-vouchers', 'renumber-invoices'] as const) {
      const context = { ...contextOf(company), rebuildAccounting };
      await expect(runFileMaintenanceOperation(id, context)).rejects.toThrow('انقطع');
      expect(await readContents(company), id).toEqual(before);
    }
  });
});

test('the next invoice follows those that were renumbered', async () => {
  await restoreSoundFile();
  await deleteSqlServerDocument('sales-invoice', 2);
  await run('renumber-invoices');
  await saveInvoiceOf('sales-invoice', { rows: [line('سكر', 1, 5)] });
  expect(await all('SELECT invoice_number FROM sales_invoices ORDER BY id')).toEqual([
    ['SI-0001'],
    ['SI-0002'],
    ['SI-0003'],
  ]);
});

test('what others save meanwhile is kept, and counted', async () => {
  await restoreSoundFile();
  for (const id of ['renumber-invoices', 'audit-parity-rates', 'remove-automatic-postings'] as const) {
    const others = [
      saveInvoiceOf('sales-invoice', { rows: [line('سكر', 1, 5)] }),
      saveEntry({ rows: [debit('131', 5), credit('132', 5)] }),
    ];
    await Promise.all([run(id), ...others]);
  }
  expect(await one('SELECT COUNT(*) FROM sales_invoices')).toBe(3 + 3);
  expect(await one('SELECT COUNT(*) FROM journal_entries')).toBe(4 + 3);
  await rebuild();
  expect(await one(`SELECT SUM(quantity) FROM inventory_cost_balances WHERE material_id = 2`)).toBe(
    80 - 24 - 12 - 3,
  );
});

test('a backup brings what maintenance has added into a file that lacks it', async () => {
  await restoreSoundFile();
  for (const id of changing) await run(id);
  const maintained = await readContents(company);
  const { databaseName } = company;
  const path = join(company.server.folder, 'maintained.morvane-backup');
  await createEncryptedBackup({ databaseName, targetPath: path, appVersion: '1' });
  await restoreSoundFile();
  await restoreEncryptedBackup({ databaseName, sourcePath: path });
  expect(await readContents(company)).toEqual(maintained);
});

test('what is missing is named', async () => {
  const { companyPool } = contextOf(company);
  const refusals = [
    ['all-at-once', 'Unknown file maintenance operation'],
    ['Reindex-Files', 'Unknown file maintenance operation'],
    ['generate-postings', 'Accounting rebuild engine is unavailable'],
    ['create-clean-file', 'Clean file creation is unavailable'],
    ['clear-temporary-tables', 'Local database is unavailable'],
  ];
  for (const [id, message] of refusals) {
    await expect(runFileMaintenanceOperation(id!, { companyPool }), id).rejects.toThrow(message);
  }
});
