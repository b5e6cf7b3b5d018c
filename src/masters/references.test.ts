/** Every column that names an account, a warehouse, a material or a cost centre: renames reach it, and deletes respect it. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { accountCards, costCenters } from '../schema/accounts.ts';
import { companyTables } from '../schema/complete.ts';
import type { Table } from '../schema/engine/form.ts';
import { materials, warehouses } from '../schema/inventory-masters.ts';
import { ACCOUNT_DELETE_REFERENCE_ERROR } from '../shared/documents/stored-references.ts';
import { deleteAccountCard } from './accounts.ts';
import { deleteCostCenter, saveCostCenter } from './cost-centers.ts';
import { deleteMaterialCard } from './materials.ts';
import { hasText, referencesTo, type CardReference } from './references.ts';
import { saveAccount, saveMaterial, saveWarehouse } from './testing/cards.ts';
import { rowWriter, type Cells } from './testing/rows.ts';
import { deleteWarehouseCard } from './warehouses.ts';

let company: TestCompany;
let insert: (table: string, cells: Cells) => Promise<number>;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  insert = rowWriter(company);
});
afterAll(() => company.close());

let count = 0;
const next = () => (count += 1);

/** As documents call the card beside that key. */
type Names = (reference: CardReference) => string;

interface Kind {
  cards: Table;
  /** Without an id a new one. Each time it gets another number and name. */
  save: (id?: number) => Promise<{ id: number; called: Names }>;
  remove: (id: number) => Promise<unknown>;
  refusal: string;
}

const always =
  (name: string): Names =>
  () =>
    name;

const kinds: Record<string, Kind> = {
  account: {
    cards: accountCards,
    save: async (id) => {
      const [accountNumber, accountName] = [`121${500 + next()}`, `زبون ${next()}`];
      const saved = await saveAccount({ ...(id && { id }), accountNumber, accountName });
      // Invoices know their party by its bare name.
      const called: Names = ({ id: key }) =>
        key === 'party_account_id' ? accountName : `${accountNumber} - ${accountName}`;
      return { id: saved.id, called };
    },
    remove: deleteAccountCard,
    refusal: ACCOUNT_DELETE_REFERENCE_ERROR,
  },
  warehouse: {
    cards: warehouses,
    save: async (id) => {
      const warehouseName = `مستودع ${next()}`;
      const saved = await saveWarehouse({ ...(id && { id }), warehouseNumber: `${next()}`, warehouseName });
      return { id: saved.id, called: always(warehouseName) };
    },
    remove: deleteWarehouseCard,
    refusal: 'المستودع مستخدم في ',
  },
  material: {
    cards: materials,
    save: async (id) => {
      const materialName = `مادة ${next()}`;
      const saved = await saveMaterial({ ...(id && { id }), materialNumber: `${next()}`, materialName });
      return { id: saved.id, called: always(materialName) };
    },
    remove: deleteMaterialCard,
    refusal: 'المادة مستخدمة في ',
  },
  'cost centre': {
    cards: costCenters,
    save: async (id) => {
      const form = { centerCode: `C${next()}`, centerName: `مركز ${next()}`, latinName: '', notes: '' };
      const { costCenter } = await saveCostCenter({
        ...{ ...form, ...(id && { id }) },
        ...{ parentId: '', centerType: 'main', isActive: true },
      });
      return { id: costCenter.id, called: always(form.centerName) };
    },
    remove: deleteCostCenter,
    refusal: 'لا يمكن حذف مركز كلفة مستخدم في حساب أو قيد',
  },
};

const places = Object.entries(kinds).flatMap(([kind, { cards }]) =>
  referencesTo(cards).map((reference) => ({ kind, ...reference })),
);

test.each(places.filter(hasText))('a new name of the $kind reaches $table: $text', async (place) => {
  const { table, id, text } = place;
  const { save } = kinds[place.kind]!;
  const [card, other] = [await save(), await save()];
  const before = card.called(place);
  await insert(table, { [id]: card.id, [text]: 'نص قديم' });
  await insert(table, { [id]: null, [text]: before });
  await insert(table, { [id]: other.id, [text]: before });

  const after = (await save(card.id)).called(place);

  const said = async (where: string, values: unknown[]) =>
    (await company.query(`SELECT ${text} AS said FROM ${table} WHERE ${where}`, values)).map(
      (row) => row.said,
    );
  expect(await said(`${id} = $1`, [card.id])).toEqual([after]);
  expect(await said(`${id} IS NULL AND ${text} IN ($1, $2)`, [before, after])).toEqual([after]);
  expect(await said(`${id} = $1`, [other.id])).toEqual([before]);
});

test.each(places.filter(({ holdsBack }) => holdsBack))(
  'the $kind in $table, $id, stays',
  async ({ kind, table, id }) => {
    const { save, remove, refusal } = kinds[kind]!;
    const card = await save();
    await insert(table, { [id]: card.id });
    await expect(remove(card.id)).rejects.toThrow(refusal);
  },
);

test.each(places.filter(hasText).filter(({ holdsBack }) => holdsBack))(
  'the $kind stays where $table, $text, has its name alone',
  async (place) => {
    const { save, remove, refusal } = kinds[place.kind]!;
    const card = await save();
    await insert(place.table, { [place.id]: null, [place.text]: card.called(place) });
    await expect(remove(card.id)).rejects.toThrow(refusal);
  },
);

test('a new name of an account reaches those below it and the settings, and nothing of other accounts', async () => {
  const account = await saveAccount({ accountNumber: `121${500 + next()}`, accountName: 'مجموعة الشمال' });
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

test('a new name that differs in the case of letters alone is written too', async () => {
  const account = await saveAccount({ accountNumber: `121${500 + next()}`, accountName: 'Acme' });
  await insert('sales_invoices', { party_account_id: account.id, customer_name: 'Acme' });
  await saveAccount({ ...account, accountName: 'ACME' });
  const invoices = 'SELECT customer_name FROM sales_invoices WHERE party_account_id = $1';
  expect(await company.query(invoices, [account.id])).toEqual([{ customer_name: 'ACME' }]);
});

test('an account that was only chosen for the next receipt may go, and the choice with it', async () => {
  const { id, accountNumber } = await saveAccount({ accountNumber: '13107', accountName: 'صندوق الوردية' });
  const setting = {
    setting_key: 'receipt_voucher_cash_account',
    setting_value: JSON.stringify({ accountId: id }),
  };
  await insert('app_settings', setting);
  expect(await deleteAccountCard(id)).toEqual({ accountNumber });
  expect(await company.query('SELECT * FROM app_settings')).toEqual([]);
});

test.each([
  ['the cash account of a cash sale', { accounts: { cash: '13108 - صندوق' } }, 'نقدي', true],
  ['by its id', { accountIds: { cash: 'id' } }, 'نقدي', true],
  ['the cash account of a sale on credit', { accountIds: { cash: 'id' } }, 'آجل', false],
  ['the account of the sale', { accountIds: { main: 'id' } }, 'آجل', true],
])('an account whose entry was deleted, %s', async (_name, snapshot, payment_type, stays) => {
  const account = await saveAccount({ accountNumber: '13108', accountName: 'صندوق' });
  const pattern_snapshot = JSON.stringify(snapshot).replace('"id"', `"${account.id}"`);
  await insert('sales_invoices', { pattern_snapshot, payment_type });
  const deleting = deleteAccountCard(account.id);
  if (stays) await expect(deleting).rejects.toThrow(ACCOUNT_DELETE_REFERENCE_ERROR);
  else await deleting;
  await company.query('DELETE FROM sales_invoices WHERE pattern_snapshot = $1', [pattern_snapshot]);
  if (stays) await deleteAccountCard(account.id);
});

test('an account that a setting names stays', async () => {
  const { id, accountNumber } = await saveAccount({ accountNumber: '121999', accountName: 'حساب مستخدم' });
  for (const setting of [{ accountId: id }, { accountName: `${accountNumber} - حساب مستخدم` }]) {
    await insert('app_settings', { setting_key: 'cash_account', setting_value: JSON.stringify(setting) });
    await expect(deleteAccountCard(id)).rejects.toThrow(ACCOUNT_DELETE_REFERENCE_ERROR);
    await company.query('DELETE FROM app_settings');
  }
  expect(await deleteAccountCard(id)).toEqual({ accountNumber });
});

test('no name of a card stands beside a key without being known', () => {
  const namesCard = /(account|party|supplier|customer|warehouse|material|item|cost_center)_(name|label)$/;
  const masters = new Set(Object.values(kinds).map(({ cards }) => cards.name));
  const unknown = companyTables
    .filter(({ name }) => !masters.has(name) && places.some(({ table }) => table === name))
    .flatMap(({ name, columns }) =>
      Object.keys(columns)
        .filter((column) => namesCard.test(column))
        .filter((column) => !places.some(({ table, text }) => table === name && text === column))
        .map((column) => `${name}.${column}`),
    );
  expect(unknown).toEqual([
    // A person's own text, and what costing writes itself whenever the card of the material is saved.
    'party_details.party_name',
    'inventory_cost_movements.item_name',
    'inventory_cost_balances.item_name',
  ]);
});
