/** Two whole programs on one company file: whoever saves last never undoes the other, and nothing typed is lost. */
import type { Frame } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RequestName } from '../src/contract/bridge.ts';
import { credit, debit, entryForm } from '../src/documents/testing/entries.ts';
import { invoiceForm, line } from '../src/documents/testing/invoices.ts';
import { worked } from '../src/documents/testing/manufacturing.ts';
import { openingForm, transferForm } from '../src/documents/testing/stock-documents.ts';
import { documentKinds, voucherTypes } from '../src/shared/documents/document-kinds.ts';
import { todayIsoDate } from '../src/shared/dates.ts';
import { startProgram, type TestProgram } from './program.ts';
import { startWithCards, typeIn } from './typing.ts';

/** The file is of this year, whichever that is. */
const today = todayIsoDate();
const pounds = { currencyName: 'SYP', invoiceDate: today, entryDate: today, operationDate: today };

let [one, other]: TestProgram[] = [];
beforeAll(async () => {
  const party = { ...pounds, supplier: 'سامر', warehouseName: 'الرئيسي' };
  one = await startWithCards([
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    ['saveWarehouseCard', { warehouseNumber: '2', warehouseName: 'المعرض', isActive: true }],
    ['saveMaterialGroup', { groupNumber: '1', groupName: 'عام', parentGroupName: '' }],
    ['saveMaterialCard', { materialNumber: '1', materialName: 'شاي', groupName: 'عام', unitName: 'قطعة' }],
    ['saveMaterialCard', { materialNumber: '2', materialName: 'سكر', groupName: 'عام', unitName: 'قطعة' }],
    ['saveAccountCard', { accountNumber: '121501', accountName: 'سامر', partyType: 'customer' }],
    ['savePurchaseInvoice', invoiceForm({ ...party, rows: [line('شاي', 1000, 3)] })],
    ['saveSalesInvoice', invoiceForm({ ...party, rows: [line('شاي', 10, 5)] })],
  ]);
  other = await startProgram();
  const database = await one.ask('getActiveDatabase');
  const answer = await other.ask('verifyPassword', { database, username: 'مدير', password: 'secret-1' });
  expect(answer).toMatchObject({ ok: true });
}, 120_000);
afterAll(async () => {
  await one?.close();
  await other?.close();
});

interface Row {
  saves: RequestName;
  deletes: RequestName;
  opens: RequestName;
  route: string;
  /** The record under its name in the answer. */
  responseKey: string;
  names: (id: string) => object;
  form: (note: string) => object;
  /** The field in which both type. */
  field: string | RegExp;
}

const sold = (notes: string) =>
  invoiceForm({ ...pounds, supplier: 'سامر', warehouseName: 'الرئيسي', notes, rows: [line('شاي', 1, 5)] });
const returned = (notes: string) => ({ ...sold(notes), sourceInvoiceId: 1 });
const entry = (description: string) => entryForm({ ...pounds, description });
const ofCash = (debited: string, credited: string) => (description: string) =>
  entryForm({
    ...{ ...pounds, description, cashAccountName: '131' },
    rows: [debit(debited, 50), credit(credited, 50)],
  });
const worksOn = (notes: string) => ({
  ...{ notes, operationDate: today, outputWarehouseName: 'الرئيسي', inputWarehouseName: 'المعرض' },
  ...{ consumedItems: [worked('شاي', 2)], producedItems: [worked('سكر', 1)] },
});
const model = (bomName: string) => ({
  ...{ bomNumber: 'B-1', bomName, outputs: [{ itemName: 'سكر', unitName: 'قطعة', quantity: 1 }] },
  lines: [{ itemName: 'شاي', unitName: 'قطعة', plannedQuantity: 1 }],
});

const ofInvoice = { field: 'البيان', names: (invoiceId: string) => ({ invoiceId }) };
const ofEntry = { field: 'البيان', names: (entryId: string) => ({ entryId }), responseKey: 'entry' };
const ofStock = { field: 'بيان', names: (documentId: string) => ({ documentId }) };
const ofModel = { field: /^اسم النموذج/, names: (bomId: string) => ({ bomId }) };

const { journal, payment, receipt, daily } = voucherTypes;
const documents: Row[] = [
  { ...documentKinds['purchase-invoice'], ...ofInvoice, route: 'purchase-invoice', form: sold },
  { ...documentKinds['sales-invoice'], ...ofInvoice, route: 'sales-invoice', form: sold },
  {
    ...documentKinds['return-purchase-invoice'],
    ...ofInvoice,
    route: 'return-purchase-invoice',
    form: returned,
  },
  { ...documentKinds['return-sales-invoice'], ...ofInvoice, route: 'return-sales-invoice', form: returned },
  {
    ...{ ...documentKinds['transfer-operation'], ...ofStock, route: 'transfer-operation' },
    form: (notes) => transferForm({ ...pounds, notes }),
  },
  {
    ...{ ...documentKinds['beginning-inventory'], ...ofStock, route: 'beginning-inventory' },
    form: (notes) => openingForm({ ...pounds, notes }),
  },
  {
    ...documentKinds['manufacturing-operation'],
    ...ofStock,
    route: 'manufacturing-operation',
    form: worksOn,
  },
  { ...documentKinds['manufacturing-bom'], ...ofModel, route: 'manufacturing-bom-card', form: model },
  { ...documentKinds['opening-entry'], ...ofEntry, route: 'opening-entry', form: entry },
  { ...journal, ...ofEntry, route: 'journal-entry', form: entry },
  { ...payment, ...ofEntry, route: 'payment-voucher', form: ofCash('121501', '131') },
  { ...receipt, ...ofEntry, route: 'receipt-voucher', form: ofCash('131', '121501') },
  { ...daily, ...ofEntry, route: 'daily-voucher', form: entry },
];
const sale = documents.find(({ route }) => route === 'sales-invoice')!;

type Saved = Record<string, { id: number; updatedAt: string }>;

async function save({ saves, responseKey }: Row, form: object): Promise<{ id: string; updatedAt: string }> {
  const answer = (await one!.ask(saves, form)) as Saved;
  expect(answer).toMatchObject({ ok: true });
  const { id, updatedAt } = answer[responseKey]!;
  return { id: String(id), updatedAt };
}

/** One desktop has saved it, and the other one shows it. */
async function showSaved(row: Row) {
  const { id } = await save(row, row.form('أول'));
  await other!.ask(row.opens, row.names(id));
  const page = await other!.window(row.route);
  // Cells of grids have a name of their own.
  const field = page
    .getByRole('textbox', { name: row.field, exact: true })
    .and(page.locator(':not([aria-label])'));
  await expect.poll(() => field.inputValue()).toBe('أول');
  return { id, page, field };
}

async function pressSave(page: Frame): Promise<void> {
  await page.getByRole('button', { name: 'حفظ', exact: true }).click();
  await page
    .getByRole('alertdialog')
    .getByRole('button', { name: /^تأكيد/ })
    .click();
}

const close = (page: Frame) => page.evaluate('morvaneWindow.close()');

const shot = (name: string) =>
  process.env.SHOTS && other!.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

test.for(documents)('nobody undoes what others have saved: $route', async (row) => {
  const { id, page, field } = await showSaved(row);

  // What is not being typed follows the other desktop.
  await save(row, { ...row.form('ثان'), id });
  await expect.poll(() => field.inputValue(), { timeout: 15_000 }).toBe('ثان');

  await field.fill('كتبته أنا');
  await save(row, { ...row.form('ثالث'), id });
  await pressSave(page);
  const refusal = page.getByRole('alertdialog').filter({ hasText: 'لم يُحفظ المستند' });
  await refusal.waitFor();
  await shot(`refused ${row.route}`);
  expect(await field.inputValue()).toBe('كتبته أنا');
  await refusal.getByRole('button', { name: 'فتح المحفوظ' }).click();
  await expect.poll(() => field.inputValue()).toBe('ثالث');

  // Operations make room for a new one.
  const texts = row.route === 'manufacturing-operation' ? ['بعده'] : ['بعده', 'وبعده'];
  for (const text of texts) {
    await field.fill(text);
    await pressSave(page);
    await page.getByRole('status').getByText(/^تم/).waitFor();
  }
  await close(page);
});

test.for(documents)('nobody deletes what others have changed: $route', async (row) => {
  const form = (note: string) => ({ ...row.form(note), bomNumber: 'B-2' });
  const read = await save(row, form('أول'));
  const changed = await save(row, { ...form('ثان'), id: read.id });
  expect(await other!.ask(row.deletes, read)).toMatchObject({
    ok: false,
    changedByOthers: 'changed',
    error: expect.stringContaining('لم يُحذف') as string,
  });
  expect(await other!.ask(row.deletes, changed)).toMatchObject({ ok: true });
  expect(await other!.ask(row.deletes, changed)).toMatchObject({ ok: false, changedByOthers: 'deleted' });
});

test('whoever confirms a deletion sees first what others have changed meanwhile', async () => {
  const { id, page, field } = await showSaved(sale);
  await page.getByRole('button', { name: 'حذف', exact: true }).click();
  const confirm = page.getByRole('alertdialog').getByRole('button', { name: 'تأكيد الحذف' });
  await confirm.waitFor();
  await save(sale, { ...sold('ثان'), id });
  await confirm.click();
  await expect.poll(() => field.inputValue()).toBe('ثان');
  await shot('not deleted');
  expect(await one!.ask('deleteSalesInvoice', id)).toMatchObject({ ok: true });
  await close(page);
});

test('a document that the other desktop has deleted is kept as a new one', async () => {
  const { id, page, field } = await showSaved(sale);
  await field.fill('كتبته أنا');
  expect(await one!.ask('deleteSalesInvoice', id)).toMatchObject({ ok: true });
  await page.getByRole('status').getByText('حذف مستخدم آخر SI-').waitFor({ timeout: 15_000 });
  await pressSave(page);
  await shot('deleted');
  await page.getByRole('alertdialog').getByRole('button', { name: 'نسخة جديدة' }).click();
  await pressSave(page);
  await other!.surface.getByRole('alertdialog').getByRole('button').click();
  const { count } = (await one!.ask('getSalesInvoices', { show: {} })) as { count: number };
  const show = { position: count };
  expect(await one!.ask('getSalesInvoices', { show })).toMatchObject({ invoices: [{ notes: 'كتبته أنا' }] });
  await close(page);
});

type CardKind = 'account-card' | 'material-card' | 'warehouse-card';
type Card = Record<string, unknown>;

async function findCard(kind: CardKind, which: Card): Promise<Card> {
  const answer = (await one!.ask(documentKinds[kind].lists)) as object;
  const cards = Object.values(answer).find(Array.isArray) as Card[];
  return cards.find((card) => Object.entries(which).every(([name, value]) => card[name] === value))!;
}

/** As somebody does who has opened the card just now. */
async function changeCard(kind: CardKind, which: Card, fields: Card): Promise<void> {
  const card = await findCard(kind, which);
  expect(await one!.ask(documentKinds[kind].saves, { ...card, ...fields })).toMatchObject({ ok: true });
}

test('a card keeps what others have changed, and is refused over a field that both have changed', async () => {
  const which = { warehouseNumber: '2' };
  const stored = () => findCard('warehouse-card', which);

  await other!.ask('openWarehouseCardWindow');
  const page = await other!.window('warehouse-card');
  const field = (name: string | RegExp) => page.getByRole('textbox', { name, exact: true });
  await page.getByRole('button', { name: 'السابق', exact: true }).click();
  await expect.poll(() => field(/^اسم المستودع/).inputValue()).toBe('المعرض');
  await field('العنوان').fill('حلب');
  await changeCard('warehouse-card', which, { keeperName: 'سامر' });
  await pressSave(page);
  await page.getByRole('status').getByText(/^تم/).waitFor();
  expect(await stored()).toMatchObject({ keeperName: 'سامر', address: 'حلب' });

  await field('العنوان').fill('حمص');
  await changeCard('warehouse-card', which, { address: 'حماة' });
  await pressSave(page);
  const refusal = page.getByRole('alertdialog').filter({ hasText: 'لم تُحفظ البطاقة' });
  await refusal.waitFor();
  expect(await stored()).toMatchObject({ address: 'حماة' });
  await refusal.getByRole('button', { name: 'فتح المحفوظ' }).click();
  await expect.poll(() => field('العنوان').inputValue()).toBe('حماة');
  await close(page);
});

test('an invoice that is being typed goes on naming cards that the other desktop renames', async () => {
  await other!.ask('openSalesInvoiceWindow');
  const { page, cell, find, type } = await typeIn(other!, 'sales-invoice', 'مواد الفاتورة');
  const field = (name: string) => page.getByRole('textbox', { name, exact: true });
  await find('العميل', 'سامر');
  await find('المستودع', 'الرئيسي');
  await type('شاي', '2', '5');

  await changeCard('account-card', { accountName: 'سامر' }, { accountName: 'سامر وأولاده' });
  // The company gets a new account 43 at once.
  await changeCard('account-card', { accountNumber: '43' }, { accountNumber: '47' });
  await changeCard('warehouse-card', { warehouseName: 'الرئيسي' }, { warehouseName: 'المركزي' });
  await changeCard('material-card', { materialName: 'شاي' }, { materialName: 'شاي أسود' });
  const named = async () => [
    await field('العميل').inputValue(),
    await field('المستودع').inputValue(),
    await cell('المادة').inputValue(),
    await field('الحساب 1').inputValue(),
  ];
  await expect
    .poll(named, { timeout: 15_000 })
    .toEqual(['سامر وأولاده', 'المركزي', 'شاي أسود', '47 - الحسم الممنوح']);
  await find('العميل', 'أولاده');
  await expect.poll(() => field('العميل').inputValue()).toBe('سامر وأولاده');
});
