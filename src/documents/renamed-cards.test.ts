/** Cards are corrected after documents have named them: these take the new names and numbers, and keep what they say. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { followAccountCards } from '../accounting/account-card-changes.ts';
import { withCompanyClient } from '../data/clients.ts';
import { readProvenParts } from '../data/proven-parts.ts';
import { replaceDocumentService } from '../data/saving/document-services.ts';
import { saveSqlServerDocument } from '../data/saving/save-path.ts';
import { findWrongCosts, rebuildInventoryCosting } from '../inventory/costing.ts';
import { readMaterialQuantities } from '../inventory/material-quantities.ts';
import { followStockCards } from '../inventory/stock-card-changes.ts';
import { readAccountCardsFromDatabase } from '../masters/accounts.ts';
import { readMaterialCardsFromDatabase } from '../masters/materials.ts';
import { masterDataServices } from '../masters/services.ts';
import { readWarehouseCardsFromDatabase } from '../masters/warehouses.ts';
import { companyTables } from '../schema/complete.ts';
import { readInvoices } from './invoices/read-invoices.ts';
import { readManufacturingOperationsFromDatabase } from './manufacturing/operations.ts';
import { readBeginningInventoryFromDatabase } from './stock/beginning-inventory.ts';
import { readTransferOperationsFromDatabase } from './stock/transfers.ts';
import { credit, debit, prepareEntries, saveEntry } from './testing/entries.ts';
import { line, prepareInvoices, saveInvoiceOf } from './testing/invoices.ts';
import { saveOperation } from './testing/manufacturing.ts';
import { opened, saveOpening, saveTransfer } from './testing/stock-documents.ts';

const [warehouse, material, customer, discount] = ['الرئيسي', 'شاي', 'سامر', 'الحسم الممنوح'];

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  prepareEntries();
  followStockCards();
  followAccountCards();
  for (const kind of ['warehouse-card', 'material-card', 'account-card'] as const) {
    replaceDocumentService(kind, masterDataServices[kind]);
  }
  await withCompanyClient(company.databaseName, (client) =>
    rebuildInventoryCosting(client, { baseCurrencyName: 'USD' }),
  );

  const onAccount = { account: `43 - ${discount}`, counterAccount: `121900 - ${customer}` };
  const form = {
    warehouseName: 'المعرض',
    rows: [line(material, 5, 4, { warehouse })],
    adjustmentRows: [{ ...onAccount, discount: 2 }],
  };
  await saveOpening({ warehouseName: 'المعرض', rows: [opened(material, 50, 3, { warehouse })] });
  await saveInvoiceOf('purchase-invoice', { ...form, supplier: 'شركة الغذاء' });
  await saveInvoiceOf('sales-invoice', form);
  await saveTransfer();
  await saveOperation({ extraCosts: [{ account: onAccount.account, amount: 3 }] });
  await saveEntry({
    rows: [debit(onAccount.counterAccount, 7), credit(onAccount.account, 7, onAccount)],
  });
});
afterAll(() => company.close());

/** How a document once looked, and of the warehouse of a line whether it has one: its name is read from its column. */
const remembered = /_snapshot$|^line_details$/;

/** Every other text of the file that says one of the names. */
async function findTexts(names: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  for (const { name, columns } of companyTables) {
    for (const [column, { facts }] of Object.entries(columns)) {
      if (facts.type.name !== 'NVARCHAR' || remembered.test(column)) continue;
      const isNamed = names.map((_, index) => `CHARINDEX($${index + 1}, ${column}) > 0`).join(' OR ');
      const rows = await company.query(`SELECT TOP (1) ${column} AS said FROM ${name} WHERE ${isNamed}`, [
        ...names,
      ]);
      found.push(...rows.map(({ said }) => `${name}.${column}: ${String(said)}`));
    }
  }
  return found;
}

const quantitiesIn = (warehouseName: string) =>
  withCompanyClient(company.databaseName, (client) =>
    readMaterialQuantities(client, { materialIds: [1], warehouseName }),
  );

async function rename(): Promise<void> {
  const { databaseName } = company;
  const { warehouses } = await readWarehouseCardsFromDatabase(databaseName);
  const { materials } = await readMaterialCardsFromDatabase(databaseName);
  const { accounts } = await readAccountCardsFromDatabase(databaseName);
  const [main] = warehouses.filter((card) => card.warehouseName === warehouse);
  const [tea] = materials.filter((card) => card.materialName === material);
  const [party] = accounts.filter((card) => card.accountName === customer);
  const [allowed] = accounts.filter((card) => card.accountName === discount);
  await saveSqlServerDocument('warehouse-card', { ...main!, warehouseName: 'مخزن الجملة' });
  await saveSqlServerDocument('material-card', { ...tea!, materialName: 'شراب ساخن' });
  await saveSqlServerDocument('account-card', { ...party!, accountName: 'محل النور' });
  await saveSqlServerDocument('account-card', {
    ...allowed!,
    accountNumber: '431',
    accountName: 'خصم الزبائن',
  });
}

test('documents, stock and costs follow cards to their new names, and can be saved again as they are', async () => {
  const quantities = await quantitiesIn(warehouse);
  expect(quantities).toEqual([{ materialId: 1, quantity: 50 + 5 - 5 - 1 - 2 }]);

  const read = async () => ({
    'beginning-inventory': (await readBeginningInventoryFromDatabase(company.databaseName)).entries,
    'purchase-invoice': (await readInvoices(company.databaseName, 'purchase-invoice')).invoices,
    'sales-invoice': (await readInvoices(company.databaseName, 'sales-invoice')).invoices,
    'transfer-operation': (await readTransferOperationsFromDatabase(company.databaseName)).operations,
    'manufacturing-operation': (await readManufacturingOperationsFromDatabase(company.databaseName))
      .operations,
  });
  const [{ id: warehouseId } = { id: 0 }] = (
    await readWarehouseCardsFromDatabase(company.databaseName)
  ).warehouses.filter((card) => card.warehouseName === warehouse);
  const open = Object.entries(await read()).map(([kind, [document]]) => {
    const rows = (document as { rows?: { warehouse?: string }[] }).rows ?? [];
    return [
      kind,
      [{ ...document, rows: rows.map((row) => (row.warehouse ? { ...row, warehouseId } : row)) }],
    ];
  }) as [string, object[]][];
  await rename();

  expect((await findTexts([warehouse, material, customer, `43 - `])).filter(isDocument)).toEqual([]);
  expect(await quantitiesIn('مخزن الجملة')).toEqual(quantities);
  await withCompanyClient(company.databaseName, async (client) => {
    expect((await readProvenParts(client)).has('costing')).toBe(true);
    expect(await findWrongCosts(client, 'USD')).toEqual([]);
  });

  const before = await read();
  // Also where a window still has the old names.
  for (const [kind, documents] of [...open, ...Object.entries(before)]) {
    expect(documents, kind).toHaveLength(1);
    await saveSqlServerDocument(
      kind as keyof typeof before,
      { ...documents[0], updatedAt: undefined } as never,
    );
  }
  expect(asTyped(await read())).toEqual(asTyped(before));
});

/** Lines are written anew with their document, each under another key. */
const written = ['sourceLineId', 'updatedAt'];
const asTyped = (documents: object): string =>
  JSON.stringify(documents, (key, value: unknown) => (written.includes(key) ? '' : value), 1);

/** What was changed when, and postings that the next look writes anew, may say how it was. A branch has a name of its own. */
const isDocument = (text: string): boolean => !/^(morvane_|accounting_|branches)/.test(text);
