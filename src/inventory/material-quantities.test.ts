import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { bringEngineUpToDate } from '../accounting/engine.ts';
import { readProvenParts } from '../data/proven-parts.ts';
import type { MaterialQuantitiesRequest } from '../contract/stock-reports.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../documents/testing/invoices.ts';
import { worked, saveOperation } from '../documents/testing/manufacturing.ts';
import { moved, opened, saveOpening, saveTransfer } from '../documents/testing/stock-documents.ts';
import { saveMaterial } from '../masters/testing/cards.ts';
import { readMaterialQuantities } from './material-quantities.ts';

let company: TestCompany;
const documents: Record<string, number> = {};
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  const units = { unitName: 'كغ', unit2Name: 'كيس', unit2Factor: '50' };
  await saveMaterial({ materialNumber: 'R', materialName: 'رز', ...units });
  const buy = await saveInvoiceOf('purchase-invoice', { rows: [line('رز', 10, 50, { unit: 'كيس' })] });
  const sell = await saveInvoiceOf('sales-invoice', { rows: [line('رز', 20, 2, { unit: 'كغ' })] });
  await saveTransfer({ rows: [moved('رز', 2, 'كيس')] });
  await saveOpening({ rows: [opened('رز', 1, 50, { unit: 'كيس' })], warehouseName: 'المعرض' });
  await saveInvoiceOf('sales-invoice', {
    rows: [line('رز', 5, 2, { unit: 'كيس' })],
    documentStatus: 'draft',
  });
  await saveOperation({ consumedItems: [worked('رز', 30, '', 'كغ')], producedItems: [worked('سكر', 1)] });
  Object.assign(documents, { buy: buy.id, sell: sell.id });
});
afterAll(() => company.close());

const RICE = 3;
const inMain = 10 * 50 - 20 - 2 * 50 - 30;
const inShop = (2 + 1) * 50;
const cases: { name: string; request: () => Partial<MaterialQuantitiesRequest>; expected: number }[] = [
  { name: 'a warehouse by its name', request: () => ({ warehouseName: ' الرئيسي' }), expected: inMain },
  {
    name: 'a warehouse as patterns name it',
    request: () => ({ warehouseName: '1 - الرئيسي' }),
    expected: inMain,
  },
  { name: 'the other warehouse', request: () => ({ warehouseName: 'المعرض' }), expected: inShop },
  { name: 'all warehouses', request: () => ({}), expected: inMain + inShop },
  {
    name: 'a warehouse without the sale that is being edited',
    request: () => ({ warehouseName: 'الرئيسي', except: `sales-invoice:${documents.sell!}` }),
    expected: inMain + 20,
  },
  {
    name: 'a purchase of the same id, which is another document',
    request: () => ({ warehouseName: 'الرئيسي', except: `purchase-invoice:${documents.buy!}` }),
    expected: inMain - 10 * 50,
  },
];

const read = (request: Partial<MaterialQuantitiesRequest>) =>
  withActiveCompanyClient((client) =>
    readMaterialQuantities(client, { materialIds: [RICE, 99], warehouseName: '', ...request }),
  );
const isProven = () =>
  withActiveCompanyClient(async (client) => (await readProvenParts(client)).has('costing'));

test('what there is, in base units, whether costing is known to be right or not', async () => {
  await bringEngineUpToDate({ databaseName: company.databaseName, baseCurrencyName: 'USD' });
  expect(await isProven()).toBe(true);
  const readAll = async () =>
    Object.fromEntries(
      await Promise.all(cases.map(async ({ name, request }) => [name, await read(request())])),
    );
  const expected = Object.fromEntries(
    cases.map(({ name, expected }) => [
      name,
      [
        { materialId: RICE, quantity: expected },
        { materialId: 99, quantity: 0 },
      ],
    ]),
  );
  expect(await readAll()).toEqual(expected);

  // Another program has written, and nobody has looked since.
  await company.query(`DELETE FROM inventory_cost_balances; DELETE FROM inventory_cost_movements`);
  expect(await isProven()).toBe(false);
  expect(await readAll()).toEqual(expected);
});

test('a warehouse that no card knows is no empty one', async () => {
  await expect(read({ warehouseName: 'غيره' })).rejects.toThrow('لا توجد بطاقة للمستودع غيره');
});
