/** A production order on its way: from the plan over two operations to the follow-up in the control centre. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ManufacturingOrder } from '../src/contract/production-records.ts';
import { todayIsoDate } from '../src/shared/dates.ts';
import { snapshotInvoicePattern } from '../src/shared/documents/pattern-snapshots.ts';
import type { TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

const material = (materialNumber: string, materialName: string) => ({
  ...{ materialNumber, materialName, groupName: 'عام', unitName: 'كغ' },
});
const purchase = {
  ...{ supplier: 'معصرة الريف', currencyName: 'SYP', equivalentRate: '1', exchangeRate: '1', notes: '' },
  ...{ invoiceDate: todayIsoDate(), warehouseName: '1 - الرئيسي', patternId: '', documentStatus: '' },
  ...{ paymentType: 'آجل', adjustmentRows: [] },
  patternSnapshot: snapshotInvoicePattern({
    invoiceProperties: ['autoJournalEntry', 'autoWarehouseTransfer', 'affectsAverageCost'],
  }),
  rows: [{ item: 'زيت زيتون', unit: 'كغ', quantity: 100, price: 3 }],
};
const operation = (consumed: number, produced: number) => ({
  ...{ operationDate: todayIsoDate(), warehouseName: 'الرئيسي', bomId: 1, productionOrderId: 1 },
  consumedItems: [{ item: 'زيت زيتون', unit: 'كغ', quantity: consumed }],
  producedItems: [{ item: 'صابون غار', unit: 'كغ', quantity: produced }],
});

let program: TestProgram;
beforeEach(async () => {
  program = await startWithCards([
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    ['saveMaterialCard', material('11', 'زيت زيتون')],
    ['saveMaterialCard', material('21', 'صابون غار')],
    ['saveAccountCard', { accountNumber: '221500', accountName: 'معصرة الريف', partyType: 'supplier' }],
    ['savePurchaseInvoice', purchase],
    [
      'saveManufacturingBom',
      {
        ...{
          bomNumber: '1',
          bomName: 'صابون',
          outputs: [{ itemName: 'صابون غار', unitName: 'كغ', quantity: 8 }],
        },
        lines: [{ itemName: 'زيت زيتون', unitName: 'كغ', plannedQuantity: 10 }],
      },
    ],
    ['saveManufacturingOrder', { bomId: 1, plannedQuantity: 24 }],
    ['saveManufacturingOperation', operation(10, 8)],
    ['saveManufacturingOperation', operation(20, 16)],
  ]);
}, 90_000);
afterEach(() => program.close());

test('the order is completed by its operations', async () => {
  const { orders } = (await program.ask('listManufacturingOrders')) as { orders: ManufacturingOrder[] };
  expect(orders).toMatchObject([
    {
      ...{ orderNumber: 'MO-00001', status: 'completed', actualQuantity: 8 + 16 },
      ...{ scrapQuantity: 2 + 4, actualCost: (10 + 20) * 3 },
    },
  ]);
});

test('the follow-up shows what they made, lost and cost, and opens them', async () => {
  await program.ask('openAccountingControlWindow', 'manufacturing-selector');
  const control = await program.window('accounting-control');
  await control.getByRole('textbox', { name: 'المادة' }).fill('21');
  await control.getByRole('button', { name: 'استعراض التقرير' }).click();
  const figures = control.getByRole('region', { name: 'ملخص أداء التصنيع' });
  await expect.poll(() => figures.textContent()).toContain(`كفاءة الإنتاج${(24 / 30) * 100}.00%`);
  if (process.env.SHOTS)
    await program.surface.screenshot({ path: `${process.env.SHOTS}/program-production.png` });
  expect(await figures.textContent()).toContain(`تكلفة وحدة الإنتاج${(30 * 3) / 24}التكلفة الفعلية90.00`);
  expect(await control.getByRole('row').nth(1).textContent()).toBe(
    `MF-0002${todayIsoDate()}20.00 كغ16.00 كغ4.00 كغ60.00`,
  );
  await control.getByRole('button', { name: 'تحديث' }).click();
  await expect.poll(() => control.getByRole('row').count()).toBe(1 + 2);
  await control.getByRole('button', { name: 'MF-0001' }).click();
  const opened = await program.window('manufacturing-operation');
  await opened.getByText('MF-0001').first().waitFor();
  if (process.env.SHOTS)
    await program.surface.screenshot({ path: `${process.env.SHOTS}/program-operation.png` });
});
