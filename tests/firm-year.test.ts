/**
 * A small firm's year, from the first opening entry to the next year's books: typed in the program's own windows. What
 * stands in the books at its end is worked out by hand below.
 *
 * Tea is bought raw, roasted, packed in tins and sold. Tins come in cartons of 20 and are paid
 * for in dollars, of which each is 100 pounds until April and 125 from then on. VAT is 10 %.
 */
import { join } from 'node:path';
import type { Frame } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { InventoryValuation, ReliableFinalAccounts } from '../src/contract/engine-reports.ts';
import {
  CREDIT_PAYMENT,
  defaultDocumentPatternsSettings,
  INVOICE_DOCUMENT_PATTERN_IDS,
} from '../src/shared/documents/document-patterns.ts';
import type { TestProgram } from './program.ts';
import { backUp, pressInQuestion, restore } from './backing-up.ts';
import { startWithCards, typeIn, type TypedDocument } from './typing.ts';

/**
 * Types a year's documents into the running program and compares stock, profit and account
 * balances with the figures in `books`. The documents build on each other: returns name earlier
 * invoices, and costs come from the stock before them, so their order and dates belong to the
 * expected result. The books are compared after the last payment, after restoring a backup and
 * after the rollover, where only the expected profit differs. The year is the one before today's,
 * so the dates typed lie in the past.
 */
const year = new Date().getFullYear() - 1;

/**
 * The figures close as a balance sheet. Cash, customers and purchase VAT are 48,500 + 480 + 550 +
 * 280, and 200 + 600 + 230 are owed, which leaves 48,780. Stock of 1,500 + 300 + 500 + 900 brings
 * that to 51,980, equal to capital of 50,000, opening stock of 1,000 and profit of 980. A change
 * to one document has to be carried through stock, profit and balances alike.
 */
const books = {
  stock: {
    'شاي خام': { quantity: 100 + 100 - 100, value: 100 * 15 }, // 100 at 10 and 100 at 20 are 200 at 15
    'علبة معدنية': { quantity: 200 - 40 - 100, value: 60 * 5 }, // 0.05 dollars each
    'شاي محمص': { quantity: 80 - 60, value: 20 * 25 }, // 80 kg of 100 * 15 and wages of 500
    'شاي معلب': { quantity: 100 - 50 + 5 - 10, value: 45 * 20 }, // 100 tins of 60 * 25 and 100 * 5
  },
  /** Net sales less what was sold, at cost, and what the dollars owed have risen: 4 were paid, 4.8 are left. */
  profit: 2500 - 500 - 200 + 500 - (50 - 5 + 10) * 20 - 4 * 25 - 4.8 * 25,
  balances: {
    '131': 50_000 - 500 + 1500 - 2000 - 500, // opening, wages, receipt and the two payments
    '121501': 2200 - 220 - 1500, // the sale, what came back, and what was paid
    '121502': 500 + 50, // the order
    '221501': -(2000 + 200 - 2000),
    '221502': -4.8 * 125, // 11 dollars bought, 2.2 returned, 4 paid
    '125': 200 + (1 - 0.2) * 100, // VAT of the purchases, less that of the tins returned
    '231': -(200 - 20 + 50), // VAT of the sale, its return and the order
  },
};

const user = { username: 'مدير', password: 'secret-1' };
const unit = (unitName: string) => ({ groupName: 'عام', unitName, defaultUnit: '1' });
/**
 * The two rates are inverse to each other: 0.01 dollars to the pound is 100 pounds to the dollar,
 * and 0.008 is 125.
 */
const dollarFrom = (day: string, equivalentRate: string, exchangeRate: string) =>
  [
    'saveCurrencyBulletin',
    { rateDate: `${year}-${day}`, rows: [{ currencyName: 'USD', equivalentRate, exchangeRate }] },
  ] as const;
const settings = defaultDocumentPatternsSettings();
for (const pattern of settings.patterns) {
  // Vouchers, transfers and other patterns outside this set keep their defaults.
  if (!INVOICE_DOCUMENT_PATTERN_IDS.has(pattern.id)) continue;
  // On credit, an invoice changes the balance of its party and not the cash, which moves only
  // through vouchers, wages and the opening entry.
  pattern.defaultPaymentType = CREDIT_PAYMENT;
  pattern.taxRate = 10;
  pattern.invoiceProperties.push('useVat');
  // The test finds the unit and discount cells by name, so both have to be among the visible
  // columns.
  pattern.visibleFields = ['item', 'unit', 'quantity', 'unitPrice', 'discountValue', 'total'];
}

let program: TestProgram;
beforeEach(async () => {
  // The currency stands before the bulletins that quote it, and warehouses, materials and accounts
  // before the order that mentions them by name.
  program = await startWithCards([
    ['correctFileYear', `${year}-12-31`],
    ['saveCurrency', { currencyName: 'USD', rate: '0.008', exchangeRate: '125' }],
    dollarFrom('01-01', '0.01', '100'),
    dollarFrom('04-01', '0.008', '125'),
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    ['saveWarehouseCard', { warehouseNumber: '2', warehouseName: 'المعرض', isActive: true }],
    ['saveMaterialCard', { materialNumber: '11', materialName: 'شاي خام', ...unit('كغ') }],
    [
      'saveMaterialCard',
      {
        ...{ materialNumber: '12', materialName: 'علبة معدنية', ...unit('قطعة') },
        ...{ unit2Name: 'كرتون', unit2Factor: '20' },
      },
    ],
    ['saveMaterialCard', { materialNumber: '21', materialName: 'شاي محمص', ...unit('كغ') }],
    ['saveMaterialCard', { materialNumber: '31', materialName: 'شاي معلب', ...unit('علبة') }],
    ['saveAccountCard', { accountNumber: '121501', accountName: 'بقالة الندى', partyType: 'customer' }],
    ['saveAccountCard', { accountNumber: '121502', accountName: 'مطعم الشام', partyType: 'customer' }],
    ['saveAccountCard', { accountNumber: '221501', accountName: 'مزارع الشاي', partyType: 'supplier' }],
    [
      'saveAccountCard',
      {
        ...{ accountNumber: '221502', accountName: 'شركة العلب', partyType: 'supplier' },
        currencyName: 'USD',
      },
    ],
    ['saveCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
    ['savePaymentVoucherCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
    ['saveReceiptVoucherCashAccount', { accountNumber: '131', accountName: 'الصندوق' }],
    ['saveDocumentPatterns', settings],
    [
      'saveSalesOrderInbox',
      {
        ...{ customerName: 'مطعم الشام', currency: 'SYP', requestedDate: `${year}-04-01` },
        lines: [{ itemName: 'شاي معلب', unit: 'علبة', quantity: 10, unitPrice: 50 }],
      },
    ],
  ]);
  // The list of companies opens by itself at the first start.
  await (await program.window('open-database')).getByRole('button', { name: 'إلغاء' }).click();
}, 90_000);
afterEach(() => program.close());

/**
 * Takes a picture only when SHOTS names a folder. Otherwise there is no promise, and awaiting the
 * result does nothing.
 */
const shot = (name: string) =>
  process.env.SHOTS && program.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

/** In the calendar of the field, which begins where it was left. */
async function choose(page: Frame, month: number, day: number): Promise<void> {
  // Padded to two digits, so that comparing the texts compares the dates.
  const wanted = `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
  await page.getByRole('combobox', { name: 'التاريخ' }).press('ArrowDown');
  // Days of the neighbouring months are left out, so the first cell is day 1 and the cell at `day
  // - 1` is the wanted one.
  const days = page.locator('[role=gridcell]:not([data-outside])');
  for (;;) {
    // The id of a cell ends in its date: from 2024-03-01 these ten characters keep 2024-03.
    const shown = (await days.first().getAttribute('id'))!.slice(-10, -3);
    if (shown === wanted.slice(0, 7)) break;
    // A month compares with a full date here: 2024-03 is greater than 2024-02-10, so the calendar
    // goes back. The same month has already left the loop.
    await program.surface.keyboard.press(shown > wanted ? 'PageUp' : 'PageDown');
  }
  await days.nth(day - 1).click();
}

/**
 * Taken from the signature of `ask`, so a misspelt request in the lists below does not compile.
 */
type Opening = Parameters<TestProgram['ask']>[0];

/** A new document of that day, with what else its head says. */
async function begin(
  [request, route, lines]: readonly [Opening, string, string],
  [month, day]: readonly [number, number],
  head: Record<string, string> = {},
): Promise<TypedDocument> {
  await program.ask(request);
  const document = await typeIn(program, route, lines);
  await choose(document.page, month, day);
  // Fields are filled in the order in which the caller wrote them, for example supplier before
  // warehouse.
  for (const [field, text] of Object.entries(head)) await document.find(field, text);
  return document;
}

/**
 * Each of these holds the request that opens the window, the route by which its frame is found,
 * and the label of the grid that is typed into. `as const` keeps the request a literal, which
 * `begin` needs.
 */
const purchase = ['openPurchaseInvoiceWindow', 'purchase-invoice', 'مواد الفاتورة'] as const;
const purchaseReturn = [
  'openReturnPurchaseInvoiceWindow',
  'return-purchase-invoice',
  'مواد الفاتورة',
] as const;
const sale = ['openSalesInvoiceWindow', 'sales-invoice', 'مواد الفاتورة'] as const;
const saleReturn = ['openReturnSalesInvoiceWindow', 'return-sales-invoice', 'مواد الفاتورة'] as const;
const openingStock = ['openBeginningInventoryWindow', 'beginning-inventory', 'مواد أول المدة'] as const;
const openingEntry = ['openOpeningEntryWindow', 'opening-entry', 'أسطر القيد'] as const;
const receipt = ['openReceiptVoucherWindow', 'receipt-voucher', 'أسطر سند'] as const;
const payment = ['openPaymentVoucherWindow', 'payment-voucher', 'أسطر سند'] as const;
const transfer = ['openTransferOperationWindow', 'transfer-operation', 'مواد المناقلة'] as const;
const operation = [
  'openManufacturingOperationWindow',
  'manufacturing-operation',
  'إخراج مواد أولية',
] as const;

/**
 * An empty text types nothing, and its Enter passes over a cell.
 */
async function typeLines(...texts: string[]): Promise<void> {
  for (const text of texts) {
    await program.surface.keyboard.type(text);
    await program.surface.keyboard.press('Enter');
  }
}

/**
 * Waits until the frame is gone, since keys sent earlier could still land in the closing window.
 */
async function close({ page }: TypedDocument): Promise<void> {
  await program.surface.keyboard.press('Control+F4');
  await expect.poll(() => page.isDetached()).toBe(true);
}

/** The program says so in a message of its own. Then the window is closed. */
async function save(document: TypedDocument, saved: RegExp): Promise<void> {
  // The message has to be answered and gone before Control+F4, which is meant for the document
  // window.
  await document.save(saved);
  const message = program.surface.getByRole('alertdialog');
  await message.getByRole('button', { name: 'موافق' }).click();
  await message.waitFor({ state: 'detached' });
  await close(document);
}

async function expectBooks(profit: number): Promise<void> {
  const stock = (await program.ask('getInventoryCostValuation')) as InventoryValuation;
  const held: Record<string, { quantity: number; value: number }> = {};
  for (const { itemName, quantity, inventoryValueBase } of stock.rows) {
    // Quantities and values are added up by material, because packed tea ends the year in two
    // warehouses: of the 45 tins, 30 remain of the 40 that were moved.
    const sum = (held[itemName] ??= { quantity: 0, value: 0 });
    sum.quantity += quantity;
    sum.value += inventoryValueBase;
  }
  // Compares the whole record, so a material that is not expected fails the test as well.
  expect(held).toEqual(books.stock);

  // Both files end before that day, and debts in dollars count at its rate.
  const { report } = (await program.ask('getReliableFinalAccounts', { toDate: `${year + 2}-12-31` })) as {
    report: ReliableFinalAccounts;
  };
  expect(report.profitLoss.netProfit).toBe(profit);
  expect(report.balanceSheet.isBalanced).toBe(true);
  const { accounts } = report.trialBalance;
  // An account missing from the trial balance gives undefined here and fails the comparison.
  const balances = Object.keys(books.balances).map((number) => [
    number,
    accounts.find(({ accountNumber }) => accountNumber === number)?.balance,
  ]);
  expect(Object.fromEntries(balances)).toEqual(books.balances);
}

test('a year of buying, making and selling leaves what a clerk would work out', async () => {
  const capital = await begin(openingEntry, [1, 1]);
  await capital.cell('الحساب').click();
  // A line has three cells: account, debit and credit. The empty texts pass over the credit of the
  // cash line and the debit of the capital line.
  await typeLines('131', '50000', '', '21101', '', '50000');
  await shot('year-capital');
  await save(capital, /OE-0001/);

  const stock = await begin(openingStock, [1, 1], { المستودع: 'الرئيسي' });
  // Costs 10 a kilogram. With the purchase at 20 below, 200 kg come to 3,000, or 15 each.
  await stock.type('11', '100', '10');
  await save(stock, /BI-0001/);

  const tea = await begin(purchase, [1, 10], { المورد: 'مزارع', المستودع: 'الرئيسي' });
  await tea.type('11', '100', '20');
  await shot('year-purchase');
  await save(tea, /PI-0001/);

  const tins = await begin(purchase, [1, 15], { المورد: 'العلب', المستودع: 'الرئيسي' });
  // Ten cartons at 1 dollar are 200 tins at 0.05 dollars, or 5 pounds at the January rate. With
  // VAT 11 dollars are owed.
  await tins.type('12', '10', '1');
  await tins.cell('الوحدة').fill('كرتون');
  await shot('year-purchase-dollars');
  await save(tins, /PI-0002/);

  const tinsBack = await begin(purchaseReturn, [1, 20], { 'رقم المستند الأصلي': '2' });
  // The lines of the original invoice arrive after its number is entered. A quantity typed earlier
  // could be overwritten by them.
  await expect.poll(() => tinsBack.cell('المادة').inputValue()).toBe('علبة معدنية');
  // Two cartons, so 40 tins and 2.2 dollars with VAT.
  await tinsBack.cell('الكمية').fill('2');
  await shot('year-purchase-return');
  await save(tinsBack, /RPI-0001/);

  const roasting = await begin(operation, [2, 1]);
  // Both operations are made in the same open window. The saving has a question inside the window
  // first, then a message of the program with the number.
  const make = async (from: string, to: string, ...grids: string[][]) => {
    await roasting.find('مستودع الإخراج', from);
    await roasting.find('مستودع الإدخال', to);
    // From the last warehouse Enter has led into the first grid.
    for (const [place, texts] of grids.entries()) {
      if (place > 0) await program.surface.keyboard.press('Control+Enter');
      await typeLines(...texts);
    }
    await shot('year-operation');
    await program.surface.keyboard.press('Control+s');
    await roasting.page.getByRole('alertdialog').waitFor();
    await program.surface.keyboard.press('Enter');
    await program.surface
      .getByRole('alertdialog')
      .getByText(/MF-\d+/)
      .waitFor();
    await program.surface.keyboard.press('Enter');
    // The emptied cell shows that the form is ready for the next operation.
    await expect.poll(() => roasting.cell('المادة').inputValue()).toBe('');
  };
  // 100 kg at 15 and 500 of wages from the cash make 80 kg worth 2,000, or 25 each.
  await make('الرئيسي', 'الرئيسي', ['11', '100'], ['21', '80'], ['131', 'أجور', '500']);
  await choose(roasting.page, 2, 10);
  // 60 kg at 25 and 100 tins at 5 cost 2,000, so a packed tin costs 20.
  await make('الرئيسي', 'الرئيسي', ['21', '60', '12', '100'], ['31', '100']);

  await close(roasting);

  const moved = await begin(transfer, [3, 1], { 'من المستودع': 'الرئيسي', 'إلى المستودع': 'المعرض' });
  // Puts stock into the showroom, from which the order in April is sold.
  await moved.type('31', '40');
  await save(moved, /TR-\d+/);

  const sold = await begin(sale, [3, 10], { العميل: 'الندى', المستودع: 'الرئيسي' });
  await sold.type('31', '50', '50');
  // 2,500 less 500 is 2,000, and with VAT the customer owes 2,200.
  await sold.cell('قيمة الحسم').fill('500');
  await shot('year-sale');
  await save(sold, /SI-0001/);

  const cameBack = await begin(saleReturn, [3, 20], { 'رقم المستند الأصلي': '1' });
  await expect.poll(() => cameBack.cell('المادة').inputValue()).toBe('شاي معلب');
  // A tenth of the sale takes a tenth of the discount with it: 250 less 50 is 200, and 220 with
  // VAT.
  await cameBack.cell('الكمية').fill('5');
  await shot('year-sale-return');
  await save(cameBack, /RSI-0001/);

  await program.ask('openSalesOrderInboxWindow');
  const center = await program.window('sales-order-inbox');
  await center.getByRole('row', { name: /مطعم الشام/ }).click();
  await center.getByRole('button', { name: 'مراجعة واعتماد' }).click();
  await center.getByRole('button', { name: 'فتح الفاتورة واعتماد الطلب' }).click();
  // The order centre has opened this invoice itself, so it is not asked for again through `begin`.
  const ordered = await typeIn(program, 'sales-invoice', 'مواد الفاتورة');
  await expect.poll(() => ordered.cell('الكمية').inputValue()).toBe('10');
  await choose(ordered.page, 4, 1);
  await ordered.find('المستودع', 'المعرض');
  await shot('year-order');
  await save(ordered, /SI-0002/);

  const received = await begin(receipt, [4, 15]);
  await received.cell('الحساب').click();
  await typeLines('121501', '1500');
  await shot('year-receipt');
  await save(received, /RV-\d+/);

  const paid = await begin(payment, [4, 20]);
  await paid.cell('الحساب').click();
  // The empty text passes over the last cell of the first line. The 500 pounds pay off 4 dollars
  // at 125.
  await typeLines('221501', '2000', '', '221502', '500');
  await shot('year-payment');
  await save(paid, /PV-\d+/);

  await center.getByRole('button', { name: 'إغلاق', exact: true }).first().click();
  await expectBooks(books.profit);

  const backup = join(program.userData, 'year.morvane-backup');
  const company = await program.ask('getActiveDatabase');
  await backUp(program, backup);
  // Entered after the backup, so the restore has to take it away. Otherwise account 121502 would
  // stand at 473 and not at 550.
  const mistake = await begin(receipt, [12, 31]);
  await mistake.cell('الحساب').click();
  await typeLines('121502', '77');
  await save(mistake, /RV-\d+/);
  await restore(program, backup);
  // Signs in again to the company noted before the backup.
  expect(await program.ask('verifyPassword', { database: company, ...user })).toMatchObject({ ok: true });
  // The year of this file is over, and he is told so.
  await pressInQuestion(program, 'موافق');
  await expectBooks(books.profit);

  await program.ask('openBalanceRolloverWindow');
  const wizard = await program.window('balance-rollover');
  const next = wizard.getByRole('button', { name: 'التالي' });
  // The first four steps are accepted as they stand. Waiting for each step's number keeps a click
  // from falling on the step before.
  for (let step = 1; step < 5; step += 1) {
    await wizard.getByText(`الخطوة ${step} من 7`).waitFor();
    await next.click();
  }
  await wizard.getByLabel('حساب صافي الربح والخسارة').click();
  // The account number is typed only once the picker has the focus, or its digits would go to the
  // wizard.
  await (await program.window('account-picker')).waitForFunction(() => document.hasFocus());
  await program.surface.keyboard.type('21101');
  await program.surface.keyboard.press('Enter');
  await wizard.getByText('21101 - رأسمال الشريك 1').first().waitFor();
  await next.click();
  await wizard.getByText('البيانات جاهزة للتدوير.').waitFor();
  await next.click();
  await wizard.getByRole('button', { name: 'ابدأ التدوير' }).click();
  await pressInQuestion(program, 'بدء التدوير');
  await pressInQuestion(program, 'موافق');
  await wizard.getByText('تم تدوير الأرصدة بنجاح').waitFor();
  await shot('year-end');
  // The books may be read only when the new company is active, or the old file would answer.
  await expect.poll(() => program.ask('getActiveDatabase')).not.toEqual(company);
  // Stock and balances are carried over unchanged, while the profit of 980 has gone to the capital
  // account and the new year starts from nothing.
  await expectBooks(0);
}, 600_000);
