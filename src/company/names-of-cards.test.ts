/** Names and numbers as firms write them, from the card through documents, renames and a backup into the next year. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { readFinalAccounts } from '../accounting/final-accounts/final-account-report.ts';
import { withCatalogClient, withCompanyClient } from '../data/clients.ts';
import { saveSqlServerDocument } from '../data/saving/save-path.ts';
import { session } from '../data/session.ts';
import { readInvoices } from '../documents/invoices/read-invoices.ts';
import { credit, debit, prepareEntries, saveEntry } from '../documents/testing/entries.ts';
import { line, saveInvoiceOf, startInvoices } from '../documents/testing/invoices.ts';
import { getInventoryValuation } from '../inventory/valuation.ts';
import { createEncryptedBackup, restoreEncryptedBackup } from '../maintenance/backup/files.ts';
import { saveCostCenter } from '../masters/cost-centers.ts';
import { saveAccount, saveMaterial, saveWarehouse } from '../masters/testing/cards.ts';
import { oddNames } from '../masters/testing/odd-names.ts';
import { cardLabel } from '../shared/lookup.ts';
import { ensureAppSchema } from './catalog.ts';
import { executeBalanceRollover } from './rollover/run.ts';

/** All four kinds of cards are called like this. */
const cards = oddNames.map(([number, name]) => ({
  ...{ number, name },
  id: {} as Record<'account' | 'warehouse' | 'material', number>,
}));

const folder = mkdtempSync(join(tmpdir(), 'names-'));
let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  startInvoices();
  prepareEntries();
});
afterAll(async () => {
  await company.close();
  rmSync(folder, { recursive: true, force: true });
});

async function saveCards(nameOf: (name: string) => string): Promise<void> {
  for (const { id, number, name: written } of cards) {
    const name = nameOf(written);
    const account = { id: id.account, accountNumber: number, accountName: name, partyType: 'customer' };
    const warehouse = { id: id.warehouse, warehouseNumber: number, warehouseName: name };
    const material = { id: id.material, materialNumber: number, materialName: name };
    id.account = (await saveAccount(account)).id;
    id.warehouse = (await saveWarehouse(warehouse)).id;
    id.material = (await saveMaterial(material)).id;
  }
}

/** The cards of which a file has other goods or debts than each of them should have. */
async function findMixedUp(expected: { owes: number; holds: number }): Promise<string[]> {
  const toDate = '2027-12-31';
  return withCompanyClient(session.activeDatabase!.database, async (client) => {
    const { report } = await readFinalAccounts(client, { baseCurrencyName: 'USD', toDate });
    const { rows } = await getInventoryValuation(client, { toDate });
    return cards.flatMap(({ number, id }) => {
      const owes = report.balanceSheet.rows
        .filter(({ accountNumber }) => accountNumber === number)
        .reduce((sum, row) => sum + row.debit - row.credit, 0);
      const ofMaterial = rows.filter(({ materialId }) => Number(materialId) === id.material);
      const holds = ofMaterial
        .filter(({ warehouseId }) => Number(warehouseId) === id.warehouse)
        .reduce((sum, { quantity }) => sum + quantity, 0);
      const isRight = owes === expected.owes && holds === expected.holds && ofMaterial.length === 1;
      return isRight ? [] : [`${number}: ${owes}, ${holds}`];
    });
  });
}

/** Each is saved as it was read. What has come back in part stays as it is. */
async function correct(kind: 'purchase-invoice' | 'sales-invoice' | 'return-sales-invoice'): Promise<void> {
  const { invoices } = await readInvoices(session.activeDatabase!.database, kind);
  expect(invoices).toHaveLength(kind === 'purchase-invoice' ? 1 : cards.length);
  for (const invoice of invoices) await saveSqlServerDocument(kind, invoice as never);
}

test('what a card is called leads to that card, in every document and for good', async () => {
  await saveCards((name) => name);
  for (const { number: centerCode, name: centerName } of cards) {
    const form = { centerCode, centerName, latinName: '', parentId: '', notes: '', isActive: true } as const;
    await saveCostCenter({ ...form, centerType: 'main' });
  }

  // As windows name them: labels in entries and patterns, names in invoices.
  await saveInvoiceOf('purchase-invoice', {
    ...{ supplier: '221001', warehouseName: cards[0]!.name },
    rows: cards.map(({ number, name }) => line(name, 10, 2, { warehouse: cardLabel(number, name) })),
  });
  const entered = cards.map(({ number, name }) =>
    debit(cardLabel(number, name), 5, { costCenter: cardLabel(number, name) }),
  );
  await saveEntry({ rows: [...entered, credit('211', 5 * cards.length)] });
  expect(
    await company.query(`SELECT l.account_name FROM journal_entry_lines AS l
      INNER JOIN account_cards AS a ON a.id = l.account_id LEFT JOIN cost_centers AS c ON c.id = l.cost_center_id
      WHERE l.debit > 0 AND COALESCE(c.center_code, N'') <> a.account_number`),
  ).toEqual([]);
  const sales = new Map<string, number>();
  for (const { number, name } of cards) {
    const places = { supplier: name, warehouseName: cardLabel(number, name) };
    sales.set(number, (await saveInvoiceOf('sales-invoice', { ...places, rows: [line(name, 3, 10)] })).id);
  }
  await correct('sales-invoice');
  for (const { number, name } of cards) {
    const places = { supplier: name, warehouseName: name, sourceInvoiceId: sales.get(number)! };
    await saveInvoiceOf('return-sales-invoice', { ...places, rows: [line(name, 1, 10)] });
  }
  const expected = { owes: 5 + 3 * 10 - 10, holds: 10 - 3 + 1 };
  expect(await findMixedUp(expected)).toEqual([]);

  // Another name for people's eyes, or none at all.
  await saveCards((name) => name.replace(/[\u200E\u0640]/g, '').replace(/^أ/, 'أـ'));
  await correct('purchase-invoice');
  await correct('return-sales-invoice');
  expect(await findMixedUp(expected)).toEqual([]);
  await saveCards((name) => `${name} جديد`);
  const backup = { databaseName: company.databaseName, password: '' };
  const path = join(folder, 'company.morvane-backup');
  await createEncryptedBackup({ ...backup, targetPath: path, appVersion: '1.0.0' });
  await restoreEncryptedBackup({ ...backup, sourcePath: path });
  await correct('purchase-invoice');
  await correct('return-sales-invoice');
  expect(await findMixedUp(expected)).toEqual([]);

  await withCatalogClient(ensureAppSchema);
  await withCatalogClient((client) =>
    client.query(
      `DELETE FROM morvane_companies; INSERT INTO morvane_companies (database_name, descriptive_name) VALUES ('${company.databaseName}', N'شركة')`,
    ),
  );
  const { id: retainedAccountId } = await saveAccount({ accountNumber: '21201', accountName: 'أرباح مدورة' });
  const { targetCompany } = await executeBalanceRollover(session.activeDatabase!, { retainedAccountId });
  session.activeDatabase = { ...session.activeDatabase!, ...targetCompany };
  for (const { name } of cards) {
    const places = { supplier: `${name} جديد`, warehouseName: `${name} جديد`, invoiceDate: '2027-02-01' };
    await saveInvoiceOf('sales-invoice', { ...places, rows: [line(`${name} جديد`, 1, 10)] });
  }
  expect(await findMixedUp({ owes: expected.owes + 10, holds: expected.holds - 1 })).toEqual([]);
}, 300_000);
