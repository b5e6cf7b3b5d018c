import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import type { Stamped } from '../contract/records.ts';
import type { StampedKind } from '../contract/saved-documents.ts';
import { withCompanyClient } from '../data/clients.ts';
import { registerDocumentServices, type DocumentRecord } from '../data/saving/document-services.ts';
import type { OutdatedRecordError } from '../data/saving/record-stamps.ts';
import * as savePath from '../data/saving/save-path.ts';
import { services } from '../host/services.ts';
import { readAccountCardsFromDatabase } from '../masters/accounts.ts';
import { readCostCentersFromDatabase, saveCostCenter } from '../masters/cost-centers.ts';
import { readMaterialGroupsFromDatabase } from '../masters/material-groups.ts';
import { readMaterialCardsFromDatabase } from '../masters/materials.ts';
import { getPartyCardDetails } from '../masters/parties.ts';
import { readWarehouseCardsFromDatabase } from '../masters/warehouses.ts';
import { namesOf } from '../shared/documents/document-kinds.ts';
import { readInvoices } from './invoices/read-invoices.ts';
import { readOpeningEntriesFromDatabase, readVouchers } from './journal/read-entries.ts';
import { readManufacturingOperationsFromDatabase } from './manufacturing/operations.ts';
import { listManufacturingBoms } from './manufacturing/production-models.ts';
import { listManufacturingOrders } from './manufacturing/production-orders.ts';
import { readBeginningInventoryFromDatabase } from './stock/beginning-inventory.ts';
import { readTransferOperationsFromDatabase } from './stock/transfers.ts';
import { entryForm } from './testing/entries.ts';
import { invoiceForm, line, prepareInvoices, saveInvoiceOf } from './testing/invoices.ts';
import { worked } from './testing/manufacturing.ts';
import { openingForm, transferForm } from './testing/stock-documents.ts';

type AnyRecord = Stamped & { id: number | string };
type Save = (kind: StampedKind, form: object) => Promise<Record<string, AnyRecord>>;

const save = async (kind: StampedKind, form: object): Promise<AnyRecord> => {
  const answer = await (savePath.saveSqlServerDocument as unknown as Save)(kind, form);
  return answer[namesOf(kind).responseKey]!;
};

let company: TestCompany;
const sources: DocumentRecord = {};
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  registerDocumentServices(services);
  await prepareInvoices();
  sources.purchase = (await saveInvoiceOf('purchase-invoice', { rows: [line('شاي', 1000, 3)] })).id;
  sources.sale = (await saveInvoiceOf('sales-invoice', { rows: [line('شاي', 10, 5)] })).id;
  sources.account = (await save('account-card', { accountNumber: '121901', accountName: 'ليلى' })).id;
  sources.model = (await save('manufacturing-bom', model('B-0'))).id;
});
afterAll(() => company.close());

const model = (bomNumber: string) => ({
  bomNumber,
  bomName: bomNumber,
  outputs: [{ itemName: 'سكر', quantity: 1 }],
  lines: [{ itemName: 'شاي', unitName: 'قطعة', plannedQuantity: 1 }],
});

interface Kind {
  form: () => object;
  read: (databaseName: string) => Promise<readonly Stamped[]>;
}

const invoice = (
  kind: 'purchase-invoice' | 'sales-invoice' | 'return-purchase-invoice' | 'return-sales-invoice',
  source?: string,
): Kind => ({
  form: () =>
    invoiceForm({ rows: [line('شاي', 1, 5)], ...(source && { sourceInvoiceId: sources[source] as number }) }),
  read: async (name) => (await readInvoices(name, kind)).invoices,
});

/** Whoever adds a kind that several desktops may change says here how it is saved and read. */
const kinds: Record<StampedKind, Kind> = {
  'purchase-invoice': invoice('purchase-invoice'),
  'sales-invoice': invoice('sales-invoice'),
  'return-purchase-invoice': invoice('return-purchase-invoice', 'purchase'),
  'return-sales-invoice': invoice('return-sales-invoice', 'sale'),
  'transfer-operation': {
    form: transferForm,
    read: async (name) => (await readTransferOperationsFromDatabase(name)).operations,
  },
  'beginning-inventory': {
    form: openingForm,
    read: async (name) => (await readBeginningInventoryFromDatabase(name)).entries,
  },
  'manufacturing-operation': {
    form: () => ({
      operationDate: '2026-05-14',
      outputWarehouseName: 'الرئيسي',
      inputWarehouseName: 'المعرض',
      consumedItems: [worked('شاي', 2)],
      producedItems: [worked('سكر', 1)],
    }),
    read: async (name) => (await readManufacturingOperationsFromDatabase(name)).operations,
  },
  'manufacturing-bom': {
    form: () => model('B-1'),
    read: (name) => withCompanyClient(name, listManufacturingBoms),
  },
  'manufacturing-order': {
    form: () => ({ bomId: sources.model, plannedQuantity: 5 }),
    read: (name) => withCompanyClient(name, listManufacturingOrders),
  },
  'journal-entry': { form: entryForm, read: async (name) => (await readVouchers(name, 'journal')).entries },
  'opening-entry': {
    form: entryForm,
    read: async (name) => (await readOpeningEntriesFromDatabase(name)).entries,
  },
  'account-card': {
    form: () => ({ accountNumber: '121902', accountName: 'سلمى' }),
    read: async (name) => (await readAccountCardsFromDatabase(name)).accounts,
  },
  'party-card': {
    form: () => ({ accountId: sources.account, phone: '0999' }),
    read: async () => [await getPartyCardDetails(sources.account as number)],
  },
  'warehouse-card': {
    form: () => ({ warehouseNumber: '3', warehouseName: 'الميناء' }),
    read: async (name) => (await readWarehouseCardsFromDatabase(name)).warehouses,
  },
  'material-group': {
    form: () => ({ groupNumber: '77', groupName: 'حلويات' }),
    read: async (name) => (await readMaterialGroupsFromDatabase(name)).groups,
  },
  'material-card': {
    form: () => ({ materialNumber: 'M77', materialName: 'كعك', groupName: 'حلويات', unitName: 'قطعة' }),
    read: async (name) => (await readMaterialCardsFromDatabase(name)).materials,
  },
};

const refused = (change: string) => expect.objectContaining({ change }) as OutdatedRecordError;

test.for(Object.entries(kinds) as [StampedKind, Kind][])(
  'nobody undoes what others have saved: %s',
  async ([kind, { form, read }]) => {
    const first = await save(kind, form());
    const readNow = async () => (await read(company.databaseName)).map(({ updatedAt }) => updatedAt);
    expect(await readNow()).toContain(first.updatedAt);

    const edit = { ...form(), id: first.id, updatedAt: first.updatedAt };
    const second = await save(kind, edit);
    expect(await readNow()).toContain(second.updatedAt);
    await expect(save(kind, edit)).rejects.toEqual(refused('changed'));
    expect(await readNow()).toContain(second.updatedAt);

    const together = await Promise.allSettled(
      [1, 2].map(() => save(kind, { ...edit, updatedAt: second.updatedAt })),
    );
    expect(together.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);

    await save(kind, { ...form(), id: first.id });
    const { table, idColumn = 'id' } = namesOf(kind);
    await company.query(`DELETE FROM ${table} WHERE ${idColumn} = $1`, [first.id]);
    await expect(save(kind, edit)).rejects.toEqual(refused('deleted'));
  },
);

test('a purchase of an earlier day changes what an operation has cost, and not the operation', async () => {
  const read = kinds['manufacturing-operation'].read;
  const made = await save('manufacturing-operation', kinds['manufacturing-operation'].form());
  const costs = () =>
    company.query('SELECT actual_cost FROM manufacturing_operations WHERE id = $1', [made.id]);
  const before = await costs();
  await saveInvoiceOf('purchase-invoice', { invoiceDate: '2026-05-01', rows: [line('شاي', 1000, 9)] });
  expect(await costs()).not.toEqual(before);
  expect((await read(company.databaseName)).at(-1)).toMatchObject({ updatedAt: made.updatedAt });
});

test('a server that keeps seven digits gets all of them back', async () => {
  const card = kinds['warehouse-card'];
  const { id } = await save('warehouse-card', card.form());
  await company.query(
    "UPDATE warehouses SET updated_at = '2026-05-14 08:00:00.1234567 +00:00' WHERE id = $1",
    [id],
  );
  const { updatedAt } = (await card.read(company.databaseName)).at(-1)!;
  expect(updatedAt).toContain('.1234567');
  await save('warehouse-card', { ...card.form(), id, updatedAt });
});

test('nobody undoes what others have saved: cost centres', async () => {
  const center = {
    centerCode: '1',
    centerName: 'المدينة',
    latinName: '',
    parentId: '',
    centerType: 'child',
  } as const;
  const form = { ...center, notes: '', isActive: true };
  const { id } = (await saveCostCenter(form)).costCenter;
  const [read] = (await readCostCentersFromDatabase(company.databaseName)).costCenters;
  const { updatedAt } = read!;
  await saveCostCenter({ ...form, id, updatedAt, notes: 'أول' });
  await expect(saveCostCenter({ ...form, id, updatedAt, notes: 'ثان' })).rejects.toEqual(refused('changed'));
  await saveCostCenter({ ...form, id, notes: 'ثالث' });
});
