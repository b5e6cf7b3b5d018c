/** From the raw material over what is half finished to the product: typed in their window, costed and corrected. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ManufacturingOperation } from '../src/contract/manufacturing-records.ts';
import { todayIsoDate } from '../src/shared/dates.ts';
import { snapshotInvoicePattern } from '../src/shared/documents/pattern-snapshots.ts';
import type { TestProgram } from './program.ts';
import { startWithCards, typeIn } from './typing.ts';

const material = (materialNumber: string, materialName: string) => ({
  ...{ materialNumber, materialName, groupName: 'عام', unitName: 'كغ' },
});
const purchase = {
  ...{ supplier: 'مزرعة الزعتر', currencyName: 'SYP', equivalentRate: '1', exchangeRate: '1', notes: '' },
  ...{ invoiceDate: todayIsoDate(), warehouseName: '1 - الرئيسي', patternId: '', documentStatus: '' },
  ...{ paymentType: 'آجل', adjustmentRows: [] },
  patternSnapshot: snapshotInvoicePattern({
    invoiceProperties: ['autoJournalEntry', 'autoWarehouseTransfer', 'affectsAverageCost'],
  }),
  rows: [{ item: 'زعتر بري', unit: 'كغ', quantity: 100, price: 3 }],
};

let program: TestProgram;
beforeEach(async () => {
  program = await startWithCards([
    ['saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true }],
    ['saveWarehouseCard', { warehouseNumber: '2', warehouseName: 'المشغل', isActive: true }],
    ['saveMaterialCard', material('11', 'زعتر بري')],
    ['saveMaterialCard', material('21', 'خلطة زعتر')],
    ['saveMaterialCard', material('31', 'زعتر معبأ')],
    ['saveAccountCard', { accountNumber: '221500', accountName: 'مزرعة الزعتر', partyType: 'supplier' }],
    ['savePurchaseInvoice', purchase],
  ]);
}, 90_000);
afterEach(() => program.close());

const shot = (name: string) =>
  process.env.SHOTS && program.surface.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

async function readOperation(position: number): Promise<ManufacturingOperation> {
  const answer = await program.ask('getManufacturingOperations', { show: { position } });
  return (answer as { operations: ManufacturingOperation[] }).operations[0]!;
}

test('three stages are typed by keyboard, corrected, printed and deleted', async () => {
  await program.ask('openManufacturingOperationWindow');
  const operation = await typeIn(program, 'manufacturing-operation', 'إخراج مواد أولية');
  const { keyboard } = program.surface;
  const typeOperation = async (from: string, to: string, ...grids: string[][]) => {
    await operation.find('مستودع الإخراج', from);
    await operation.find('مستودع الإدخال', to);
    // Enter has led from the second warehouse to the first lines.
    for (const [place, texts] of grids.entries()) {
      if (place > 0) await keyboard.press('Control+Enter');
      for (const text of texts) {
        await keyboard.type(text);
        await keyboard.press('Enter');
      }
    }
  };
  const status = operation.page.getByRole('status').first();
  const title = operation.page.getByRole('heading', { level: 1 });
  const save = async () => {
    await keyboard.press('Control+s');
    await operation.page.getByRole('alertdialog').waitFor();
    await keyboard.press('Enter');
  };

  await typeOperation('الرئيسي', 'المشغل', ['11', '40'], ['21', '30'], ['131', 'أجور', '30']);
  await shot('program-operation');
  await save();
  await program.surface.getByRole('alertdialog').getByText('MF-0001').waitFor();
  await shot('program-operation-saved');
  await keyboard.press('Enter');
  await expect.poll(() => operation.cell('المادة').inputValue()).toBe('');
  expect(await readOperation(1)).toMatchObject({
    producedItems: [{ item: 'خلطة زعتر', cost: String((40 * 3 + 30) / 30) }],
  });

  await typeOperation('المشغل', 'الرئيسي', ['21', '20'], ['31', '10'], ['131', 'تعبئة', '50']);
  await save();
  await program.surface.getByRole('alertdialog').getByText('MF-0002').waitFor();
  await keyboard.press('Enter');
  await expect.poll(() => operation.cell('المادة').inputValue()).toBe('');
  expect(await readOperation(2)).toMatchObject({ producedItems: [{ cost: String((20 * 5 + 50) / 10) }] });

  await program.ask('openManufacturingMovementsWindow');
  const selector = await program.window('manufacturing-movements-selector');
  await selector.getByRole('button', { name: 'استعراض الحركات' }).click();
  const movements = await program.window('manufacturing-movements');
  const rows = movements.getByRole('row');
  await expect.poll(() => rows.nth(1).textContent()).toContain('MF-0002');
  await shot('program-movements');
  await expect
    .poll(() => program.surface.locator('[data-route="manufacturing-movements-selector"]').count())
    .toBe(0);

  // Less came out of the first stage: all that follows costs more, and the open list says so.
  await program.ask('openManufacturingOperationWindow', { documentNumber: 'MF-0001' });
  await expect.poll(() => title.textContent()).toContain('MF-0001');
  const produced = operation.page
    .getByRole('region', { name: 'إدخال مواد جاهزة' })
    .getByRole('textbox', { name: 'الكمية' });
  await produced.first().fill('25');
  await save();
  await expect.poll(() => status.textContent()).toContain('MF-0001');
  await expect.poll(() => rows.nth(1).textContent()).toContain(`${20 * 6}.0050.00${20 * 6 + 50}.00`);

  await program.ask('openManufacturingOperationWindow', { documentNumber: 'MF-0002' });
  await expect.poll(() => title.textContent()).toContain('MF-0002');
  const paper = program.surface.waitForEvent('frameattached');
  await operation.page.getByRole('button', { name: 'طباعة' }).click();
  await paper;

  const remove = async () => {
    await operation.page.getByRole('button', { name: 'حذف', exact: true }).click();
    await operation.page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  };
  await program.ask('openJournalEntryWindow', { entryNumber: 'JE-0001' });
  const entry = await program.window('journal-entry');
  await entry.getByRole('button', { name: 'أصل', exact: true }).click();
  await expect.poll(() => title.textContent()).toContain('MF-0001');
  await remove();
  await expect.poll(() => status.textContent()).toContain('رصيد خلطة زعتر في المشغل سيصبح سالباً');
  await operation.page.getByRole('button', { name: 'التالي', exact: true }).click();
  await expect.poll(() => title.textContent()).toContain('MF-0002');
  await remove();
  await expect.poll(() => status.textContent()).toContain('تم حذف MF-0002');
  await expect.poll(() => rows.count()).toBe(1 + 1);
}, 180_000);
