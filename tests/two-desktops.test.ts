/** Two whole programs on one company file: whoever saves last never undoes the other, and nothing typed is lost. */
import type { Frame } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RequestName } from '../src/contract/bridge.ts';
import { entryForm } from '../src/documents/testing/entries.ts';
import { invoiceForm, line } from '../src/documents/testing/invoices.ts';
import { worked } from '../src/documents/testing/manufacturing.ts';
import { openingForm, transferForm } from '../src/documents/testing/stock-documents.ts';
import { startProgram, type TestProgram } from './program.ts';
import { startWithCards, typeIn } from './typing.ts';

const pounds = { currencyName: 'SYP' };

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
  /** The record under its name in the answer. */
  key: string;
  form: (note: string) => object;
  opens: RequestName;
  route: string;
  names: (id: string) => object;
  /** The field in which both type. */
  field: string | RegExp;
}

const ofInvoice = (id: string) => ({ invoiceId: id });
const ofStock = (id: string) => ({ documentId: id });
const ofEntry = (id: string) => ({ entryId: id });
const sold = (notes: string) =>
  invoiceForm({ ...pounds, supplier: 'سامر', warehouseName: 'الرئيسي', notes, rows: [line('شاي', 1, 5)] });
const returned = (notes: string) => ({ ...sold(notes), sourceInvoiceId: 1 });
const entry = (description: string) => entryForm({ ...pounds, description });
const paid = (description: string) =>
  entryForm({
    ...{ ...pounds, description, cashAccountName: '131' },
    rows: [
      { account: '121501', debit: 50, credit: '' },
      { account: '131', debit: '', credit: 50 },
    ],
  });
const received = (description: string) =>
  entryForm({
    ...{ ...pounds, description, cashAccountName: '131' },
    rows: [
      { account: '131', debit: 50, credit: '' },
      { account: '121501', debit: '', credit: 50 },
    ],
  });

const invoice = { key: 'invoice', names: ofInvoice, field: 'البيان' };
const voucher = { key: 'entry', names: ofEntry, field: 'البيان' };

const documents: Record<string, Row> = {
  'a purchase': {
    ...{ ...invoice, form: sold, saves: 'savePurchaseInvoice' },
    ...{ opens: 'openPurchaseInvoiceWindow', route: 'purchase-invoice' },
  },
  'a sale': {
    ...{ ...invoice, form: sold, saves: 'saveSalesInvoice' },
    ...{ opens: 'openSalesInvoiceWindow', route: 'sales-invoice' },
  },
  'a return to the supplier': {
    ...{ ...invoice, form: returned, saves: 'saveReturnPurchaseInvoice' },
    ...{ opens: 'openReturnPurchaseInvoiceWindow', route: 'return-purchase-invoice' },
  },
  'a return from the customer': {
    ...{ ...invoice, form: returned, saves: 'saveReturnSalesInvoice' },
    ...{ opens: 'openReturnSalesInvoiceWindow', route: 'return-sales-invoice' },
  },
  'a transfer': {
    ...{ key: 'operation', names: ofStock, field: 'بيان', saves: 'saveTransferOperation' },
    ...{ opens: 'openTransferOperationWindow', route: 'transfer-operation' },
    form: (notes) => transferForm({ ...pounds, notes }),
  },
  'opening stock': {
    ...{ key: 'entry', names: ofStock, field: 'بيان', saves: 'saveBeginningInventory' },
    ...{ opens: 'openBeginningInventoryWindow', route: 'beginning-inventory' },
    form: (notes) => openingForm({ ...pounds, notes }),
  },
  'a manufacturing operation': {
    ...{ key: 'operation', names: ofStock, field: 'بيان', saves: 'saveManufacturingOperation' },
    ...{ opens: 'openManufacturingOperationWindow', route: 'manufacturing-operation' },
    form: (notes) => ({
      ...{ notes, operationDate: '2026-05-14', outputWarehouseName: 'الرئيسي', inputWarehouseName: 'المعرض' },
      ...{ consumedItems: [worked('شاي', 2)], producedItems: [worked('سكر', 1)] },
    }),
  },
  'a production model': {
    ...{ key: 'bom', names: (bomId) => ({ bomId }), field: /^اسم النموذج/, saves: 'saveManufacturingBom' },
    ...{ opens: 'openManufacturingBomCardWindow', route: 'manufacturing-bom-card' },
    form: (bomName) => ({
      ...{ bomNumber: 'B-1', bomName, outputs: [{ itemName: 'سكر', unitName: 'قطعة', quantity: 1 }] },
      lines: [{ itemName: 'شاي', unitName: 'قطعة', plannedQuantity: 1 }],
    }),
  },
  'a journal entry': {
    ...{ ...voucher, form: entry, saves: 'saveJournalEntry' },
    ...{ opens: 'openJournalEntryWindow', route: 'journal-entry' },
  },
  'an opening entry': {
    ...{ ...voucher, form: entry, saves: 'saveOpeningEntry' },
    ...{ opens: 'openOpeningEntryWindow', route: 'opening-entry' },
  },
  'a payment': {
    ...{ ...voucher, form: paid, saves: 'savePaymentVoucher' },
    ...{ opens: 'openPaymentVoucherWindow', route: 'payment-voucher' },
  },
  'a receipt': {
    ...{ ...voucher, form: received, saves: 'saveReceiptVoucher' },
    ...{ opens: 'openReceiptVoucherWindow', route: 'receipt-voucher' },
  },
  'a daily voucher': {
    ...{ ...voucher, form: entry, saves: 'saveDailyVoucher' },
    ...{ opens: 'openDailyVoucherWindow', route: 'daily-voucher' },
  },
};

async function saveIn(program: TestProgram, { saves, key }: Row, form: object): Promise<string> {
  const answer = (await program.ask(saves, form)) as Record<string, { id: number }>;
  expect(answer).toMatchObject({ ok: true });
  return String(answer[key]!.id);
}

async function pressSave(page: Frame): Promise<void> {
  await page.getByRole('button', { name: 'حفظ', exact: true }).click();
  await page
    .getByRole('alertdialog')
    .getByRole('button', { name: /^تأكيد/ })
    .click();
}

const shot = (name: string) =>
  process.env.SHOTS && other!.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

test.for(Object.entries(documents))('nobody undoes what others have saved: %s', async ([name, row]) => {
  const id = await saveIn(one!, row, row.form('أول'));
  await other!.ask(row.opens, row.names(id));
  const page = await other!.window(row.route);
  // Cells of grids have a name of their own.
  const field = page
    .getByRole('textbox', { name: row.field, exact: true })
    .and(page.locator(':not([aria-label])'));
  await expect.poll(() => field.inputValue()).toBe('أول');

  // What is not being typed follows the other desktop.
  await saveIn(one!, row, { ...row.form('ثان'), id });
  await expect.poll(() => field.inputValue(), { timeout: 15_000 }).toBe('ثان');

  await field.fill('كتبته أنا');
  await saveIn(one!, row, { ...row.form('ثالث'), id });
  await pressSave(page);
  const refusal = page.getByRole('alertdialog').filter({ hasText: 'لم يُحفظ المستند' });
  await refusal.waitFor();
  await shot(`refused ${name}`);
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
  await page.evaluate(() =>
    (globalThis as unknown as { morvaneWindow: { close(): void } }).morvaneWindow.close(),
  );
});

test.for(Object.entries(documents))('nobody deletes what others have changed: %s', async ([, row]) => {
  const form = (note: string) => ({ ...row.form(note), bomNumber: 'B-2' });
  const saved = (await one!.ask(row.saves, form('أول'))) as Record<string, { id: number; updatedAt: string }>;
  const { id, updatedAt } = saved[row.key]!;
  const deletes = row.saves.replace('save', 'delete') as RequestName;
  const changed = (await one!.ask(row.saves, { ...form('ثان'), id })) as typeof saved;
  const refusal = {
    ok: false,
    changedByOthers: 'changed',
    error: expect.stringContaining('لم يُحذف') as string,
  };
  expect(await other!.ask(deletes, { id, updatedAt })).toMatchObject(refusal);
  const known = { id, updatedAt: changed[row.key]!.updatedAt };
  expect(await other!.ask(deletes, known)).toMatchObject({ ok: true });
  expect(await other!.ask(deletes, known)).toMatchObject({ ok: false, changedByOthers: 'deleted' });
});

test('whoever confirms a deletion sees first what others have changed meanwhile', async () => {
  const sale = documents['a sale']!;
  const id = await saveIn(one!, sale, sold('أول'));
  await other!.ask('openSalesInvoiceWindow', { invoiceId: id });
  const page = await other!.window('sales-invoice');
  const statement = page.getByRole('textbox', { name: 'البيان', exact: true });
  await expect.poll(() => statement.inputValue()).toBe('أول');
  await page.getByRole('button', { name: 'حذف', exact: true }).click();
  const confirm = page.getByRole('alertdialog').getByRole('button', { name: 'تأكيد الحذف' });
  await confirm.waitFor();
  await saveIn(one!, sale, { ...sold('ثان'), id });
  await confirm.click();
  await expect.poll(() => statement.inputValue()).toBe('ثان');
  await shot('not deleted');
  expect(await one!.ask('deleteSalesInvoice', id)).toMatchObject({ ok: true });
  await page.evaluate(() =>
    (globalThis as unknown as { morvaneWindow: { close(): void } }).morvaneWindow.close(),
  );
});

test('a document that the other desktop has deleted is kept as a new one', async () => {
  const sale = documents['a sale']!;
  const id = await saveIn(one!, sale, sold('أول'));
  await other!.ask('openSalesInvoiceWindow', { invoiceId: id });
  const page = await other!.window('sales-invoice');
  const statement = page.getByRole('textbox', { name: 'البيان', exact: true });
  await expect.poll(() => statement.inputValue()).toBe('أول');
  await statement.fill('كتبته أنا');
  expect(await one!.ask('deleteSalesInvoice', id)).toMatchObject({ ok: true });
  await page.getByRole('status').getByText('حذف مستخدم آخر هذا المستند').waitFor({ timeout: 15_000 });
  await pressSave(page);
  await shot('deleted');
  await page.getByRole('alertdialog').getByRole('button', { name: 'نسخة جديدة' }).click();
  await pressSave(page);
  await other!.surface.getByRole('alertdialog').getByRole('button').click();
  const { count } = (await one!.ask('getSalesInvoices', { show: {} })) as { count: number };
  const show = { position: count };
  expect(await one!.ask('getSalesInvoices', { show })).toMatchObject({ invoices: [{ notes: 'كتبته أنا' }] });
  await page.evaluate(() =>
    (globalThis as unknown as { morvaneWindow: { close(): void } }).morvaneWindow.close(),
  );
});

test('a card keeps what others have changed, and is refused over a field that both have changed', async () => {
  const { warehouses } = (await one!.ask('listWarehouseCards')) as { warehouses: { id: number }[] };
  const card = warehouses[1]!;
  const save = async (fields: object) =>
    expect(await one!.ask('saveWarehouseCard', { ...card, updatedAt: undefined, ...fields })).toMatchObject({
      ok: true,
    });
  const readCard = async () =>
    ((await one!.ask('listWarehouseCards')) as { warehouses: object[] }).warehouses[1];

  await other!.ask('openWarehouseCardWindow');
  const page = await other!.window('warehouse-card');
  const field = (name: string | RegExp) => page.getByRole('textbox', { name, exact: true });
  await page.getByRole('button', { name: 'السابق', exact: true }).click();
  await expect.poll(() => field(/^اسم المستودع/).inputValue()).toBe('المعرض');
  await field('العنوان').fill('حلب');
  await save({ keeperName: 'سامر' });
  await pressSave(page);
  await page.getByRole('status').getByText(/^تم/).waitFor();
  expect(await readCard()).toMatchObject({ keeperName: 'سامر', address: 'حلب' });

  await field('العنوان').fill('حمص');
  await save({ keeperName: 'سامر', address: 'حماة' });
  await pressSave(page);
  const refusal = page.getByRole('alertdialog').filter({ hasText: 'لم تُحفظ البطاقة' });
  await refusal.waitFor();
  expect(await readCard()).toMatchObject({ address: 'حماة' });
  await refusal.getByRole('button', { name: 'فتح المحفوظ' }).click();
  await expect.poll(() => field('العنوان').inputValue()).toBe('حماة');
});

test('an invoice that is being typed goes on naming cards that the other desktop renames', async () => {
  await other!.ask('openSalesInvoiceWindow');
  const { page, cell, find, type } = await typeIn(other!, 'sales-invoice', 'مواد الفاتورة');
  const field = (name: string) => page.getByRole('textbox', { name, exact: true });
  await find('العميل', 'سامر');
  await find('المستودع', 'الرئيسي');
  await type('شاي', '2', '5');

  const rename = async (
    lists: RequestName,
    saves: RequestName,
    before: Record<string, string>,
    after: Record<string, string>,
  ) => {
    const { ok: _, ...answer } = (await one!.ask(lists)) as Record<string, unknown>;
    const cards = Object.values(answer).find(Array.isArray) as Record<string, string>[];
    const card = cards.find((card) => Object.entries(before).every(([name, text]) => card[name] === text));
    expect(await one!.ask(saves, { ...card, updatedAt: undefined, ...after })).toMatchObject({ ok: true });
  };
  const ofAccounts = ['listAccountCards', 'saveAccountCard'] as const;
  await rename(...ofAccounts, { accountName: 'سامر' }, { accountName: 'سامر وأولاده' });
  // The company gets a new account 43 at once.
  await rename(...ofAccounts, { accountNumber: '43' }, { accountNumber: '47' });
  await rename(
    ...(['listWarehouseCards', 'saveWarehouseCard'] as const),
    ...([{ warehouseName: 'الرئيسي' }, { warehouseName: 'المركزي' }] as const),
  );
  await rename(
    ...(['listMaterialCards', 'saveMaterialCard'] as const),
    ...([{ materialName: 'شاي' }, { materialName: 'شاي أسود' }] as const),
  );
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
