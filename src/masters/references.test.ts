/** Every place that names an account, a warehouse or a material: renames reach it, and deletes respect it. */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { ACCOUNT_DELETE_REFERENCE_ERROR } from '../shared/documents/stored-references.ts';
import { deleteAccountCard } from './accounts.ts';
import { assertMaterialCanBeDeleted, updateMaterialReferencesForRename } from './stock-references.ts';
import { deleteWarehouseCard } from './warehouses.ts';
import { saveAccount, saveWarehouse } from './testing/cards.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await insert('journal_entries', { entry_number: 'J', entry_date: '2026-01-01' });
  await insert('opening_entries', { entry_number: 'O', entry_date: '2026-01-01' });
  await insert('manufacturing_operations', { operation_number: 'M', operation_date: '2026-01-01' });
  await insert('manufacturing_boms', { bom_number: 'M', bom_name: '', output_item_name: '' });
  await insert('transfer_operations', {
    ...{ operation_number: 'T', operation_date: '2026-01-01' },
    ...{ from_warehouse_name: '', to_warehouse_name: '' },
  });
  await insert('beginning_inventory_entries', {
    entry_number: 'B',
    warehouse_name: '',
    entry_date: '2026-01-01',
  });
  for (const invoices of invoiceTables) await insert(invoices, invoice());
});
afterAll(() => company.close());

type Cells = Record<string, unknown>;

async function insert(table: string, cells: Cells): Promise<void> {
  const places = Object.keys(cells).map((_column, index) => `$${index + 1}`);
  await company.query(
    `INSERT INTO ${table} (${Object.keys(cells).join(', ')}) VALUES (${places.join(', ')})`,
    Object.values(cells),
  );
}

let count = 0;
const next = () => (count += 1);
const invoiceTables = [
  'purchase_invoices',
  'sales_invoices',
  'return_purchase_invoices',
  'return_sales_invoices',
];
const invoice = (): Cells => ({
  invoice_number: `I${next()}`,
  currency_name: 'USD',
  payment_type: 'آجل',
  invoice_date: '2026-01-01',
});
const entry = (): Cells => ({ entry_number: `E${next()}`, entry_date: '2026-01-01' });
const operation = (): Cells => ({ operation_number: `P${next()}`, operation_date: '2026-01-01' });
const transfer = (): Cells => ({ ...operation(), from_warehouse_name: '', to_warehouse_name: '' });
const line = (owner: string) => (): Cells => ({ [owner]: 1, line_no: next() });

interface Place {
  table: string;
  id: string;
  text: string;
  /** What else a row needs. */
  cells: () => Cells;
  /** What the user is told when it holds back a delete. */
  label?: string;
}
const place = (table: string, id: string, text: string, cells: () => Cells, label = ''): Place => ({
  ...{ table, id, text, cells },
  ...(label && { label }),
});

const parties = [
  place('purchase_invoices', 'party_account_id', 'supplier_name', invoice),
  place('sales_invoices', 'party_account_id', 'customer_name', invoice),
  place('return_purchase_invoices', 'party_account_id', 'supplier_name', invoice),
  place('return_sales_invoices', 'party_account_id', 'customer_name', invoice),
];
const labels = [
  place('journal_entry_lines', 'account_id', 'account_name', line('entry_id')),
  place('journal_entry_lines', 'counter_account_id', 'counter_account_name', line('entry_id')),
  place('opening_entry_lines', 'account_id', 'account_name', line('entry_id')),
  place('opening_entry_lines', 'counter_account_id', 'counter_account_name', line('entry_id')),
  place('manufacturing_operation_extra_costs', 'account_id', 'account_label', line('operation_id')),
  place('manufacturing_bom_extra_costs', 'account_id', 'account_label', line('bom_id')),
  place('journal_entries', 'cash_account_id', 'cash_account_name', entry),
];
const warehouses = [
  place('purchase_invoices', 'warehouse_id', 'warehouse_name', invoice, 'فواتير الشراء'),
  place('sales_invoices', 'warehouse_id', 'warehouse_name', invoice, 'فواتير البيع'),
  place('return_purchase_invoices', 'warehouse_id', 'warehouse_name', invoice, 'مرتجعات الشراء'),
  place('return_sales_invoices', 'warehouse_id', 'warehouse_name', invoice, 'مرتجعات البيع'),
  place('beginning_inventory_entries', 'warehouse_id', 'warehouse_name', entry, 'بضاعة أول المدة'),
  place('manufacturing_operations', 'warehouse_id', 'warehouse_name', operation, 'عمليات التصنيع'),
  place('transfer_operations', 'from_warehouse_id', 'from_warehouse_name', transfer, 'عمليات المناقلة'),
  place('transfer_operations', 'to_warehouse_id', 'to_warehouse_name', transfer, 'عمليات المناقلة'),
];
const materials = [
  place('purchase_invoice_lines', 'material_id', 'item_name', line('invoice_id')),
  place('sales_invoice_lines', 'material_id', 'item_name', line('invoice_id')),
  place('return_purchase_invoice_lines', 'material_id', 'item_name', line('invoice_id')),
  place('return_sales_invoice_lines', 'material_id', 'item_name', line('invoice_id')),
  place('transfer_operation_lines', 'material_id', 'item_name', line('operation_id')),
  place('beginning_inventory_lines', 'material_id', 'item_name', line('entry_id')),
  place('manufacturing_operation_materials', 'material_id', 'item_name', () => ({
    ...line('operation_id')(),
    line_type: 'input',
  })),
];

const put = ({ table, id, text, cells }: Place, recordId: number | null, said: string): Promise<void> =>
  insert(table, { ...cells(), [id]: recordId, [text]: said });

/** A row that names the record by id, one that has its name alone, and one of another record with that name. */
async function putThree(at: Place, id: number, name: string, otherId: number): Promise<void> {
  await put(at, id, 'نص قديم');
  await put(at, null, name);
  await put(at, otherId, name);
}

const lastTexts = async ({ table, text }: Place): Promise<unknown[]> =>
  (await company.query(`SELECT TOP (3) ${text} AS said FROM ${table} ORDER BY id DESC`))
    .reverse()
    .map((row) => row.said);

const newAccount = (accountName: string) => saveAccount({ accountNumber: `121${500 + next()}`, accountName });
const newWarehouse = (warehouseName: string) =>
  saveWarehouse({ warehouseNumber: `${next()}`, warehouseName });

describe('a new name of an account', () => {
  test.each([
    ...parties.map((at) => ({ at, says: (_number: string, name: string) => name })),
    ...labels.map((at) => ({ at, says: (number: string, name: string) => `${number} - ${name}` })),
  ])('reaches $at.table.$at.text', async ({ at, says }) => {
    const name = `زبون ${next()}`;
    const [account, other] = [await newAccount(name), await newAccount(`آخر ${next()}`)];
    await putThree(at, account.id, name, other.id);
    await saveAccount({ ...account, accountName: `${name} الجديد` });
    const said = says(account.accountNumber, `${name} الجديد`);
    expect(await lastTexts(at)).toEqual([said, said, name]);
  });

  test('reaches the accounts below it and the settings, and nothing of other accounts', async () => {
    const account = await newAccount('مجموعة الشمال');
    const child = await saveAccount({ accountNumber: `${account.accountNumber}1`, accountName: 'فرع' });
    expect(child.parentAccountName).toBe('مجموعة الشمال');
    const settings = {
      byId: { accountId: account.id, accountName: 'نص قديم', currencyName: 'USD' },
      byName: { accountName: 'مجموعة الشمال' },
      ofAnother: { accountId: child.id, accountName: 'مجموعة الشمال' },
      aList: { accounts: [{ accountId: account.id, accountName: 'مجموعة الشمال' }] },
    };
    for (const [setting_key, value] of Object.entries(settings)) {
      await insert('app_settings', { setting_key, setting_value: JSON.stringify(value) });
    }

    await saveAccount({ ...account, accountName: 'مجموعة الجنوب' });

    const children = await company.query('SELECT parent_account_name FROM account_cards WHERE id = $1', [
      child.id,
    ]);
    expect(children).toEqual([{ parent_account_name: 'مجموعة الجنوب' }]);
    const renamed = {
      accountId: account.id,
      accountNumber: account.accountNumber,
      accountName: 'مجموعة الجنوب',
    };
    const rows = await company.query('SELECT setting_key, setting_value FROM app_settings');
    expect(
      Object.fromEntries(rows.map((row) => [row.setting_key, JSON.parse(row.setting_value as string)])),
    ).toEqual({
      ...settings,
      byId: { ...renamed, currencyName: 'USD' },
      byName: renamed,
    });
    await company.query('DELETE FROM app_settings');
  });

  test('reaches rows that differ in the case of letters alone', async () => {
    const account = await newAccount('Acme');
    await put(parties[0]!, account.id, 'Acme');
    await saveAccount({ ...account, accountName: 'ACME' });
    expect((await lastTexts(parties[0]!)).at(-1)).toBe('ACME');
  });
});

test('an account that is named anywhere stays', async () => {
  const { id, accountNumber } = await newAccount('حساب مستخدم');
  const uses = [
    ...parties.flatMap((at) => [[at, id, ''] as const, [at, null, 'حساب مستخدم'] as const]),
    ...labels.flatMap((at) => [[at, id, ''] as const, [at, null, `${accountNumber} - حساب مستخدم`] as const]),
  ];
  for (const [at, recordId, said] of uses) {
    await put(at, recordId, said);
    await expect(deleteAccountCard(id), `${at.table}.${at.text}`).rejects.toThrow(
      ACCOUNT_DELETE_REFERENCE_ERROR,
    );
    await company.query(`DELETE FROM ${at.table} WHERE id = (SELECT MAX(id) FROM ${at.table})`);
  }
  for (const setting of [{ accountId: id }, { accountName: `${accountNumber} - حساب مستخدم` }]) {
    await insert('app_settings', { setting_key: 'cash_account', setting_value: JSON.stringify(setting) });
    await expect(deleteAccountCard(id)).rejects.toThrow(ACCOUNT_DELETE_REFERENCE_ERROR);
    await company.query('DELETE FROM app_settings');
  }
  expect(await deleteAccountCard(id)).toEqual({ accountNumber });
});

describe('a warehouse', () => {
  test.each(warehouses)('is renamed in $table.$text, and held back by it', async (at) => {
    const name = `مستودع ${next()}`;
    const [warehouse, other] = [await newWarehouse(name), await newWarehouse(`آخر ${next()}`)];
    await putThree(at, warehouse.id, name, other.id);
    const renamed = await saveWarehouse({ ...warehouse, warehouseName: `${name} الجديد` });
    expect(await lastTexts(at)).toEqual([renamed.warehouseName, renamed.warehouseName, name]);
    await expect(deleteWarehouseCard(warehouse.id)).rejects.toMatchObject({
      code: 'WAREHOUSE_IN_USE',
      referenceLabel: at.label,
    });
  });
});

describe('a material', () => {
  const material = { materialNumber: 'قديم-7', materialName: 'سكر' };
  let id = 0;
  beforeEach(async () => {
    await insert('materials', { material_number: `N${next()}`, material_name: `مادة ${next()}` });
    id = Number((await company.query('SELECT MAX(id) AS id FROM materials'))[0]?.id);
  });

  test.each(materials)('is renamed in $table, and held back by it', async (at) => {
    await put(at, id, 'نص قديم');
    await put(at, null, 'سكر');
    await put(at, null, 'قديم-7');
    await withCompanyTransaction(company.databaseName, (client) =>
      updateMaterialReferencesForRename(
        client,
        { ...material, id, materialName: 'سكر ناعم' },
        { ...material, id },
      ),
    );
    expect(await lastTexts(at)).toEqual(['سكر ناعم', 'سكر ناعم', 'سكر ناعم']);
    const check = withCompanyClient(company.databaseName, (client) =>
      assertMaterialCanBeDeleted(client, { id, materialNumber: '', materialName: '' }),
    );
    await expect(check).rejects.toThrow('Cannot delete a material that has inventory movements');
  });
});
