import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { InventoryValuationRow } from '../../../contract/engine-reports.ts';
import type { WarehouseCard } from '../../../contract/records.ts';

const row = (id: number, itemName: string, quantity: number, inventoryValueBase: number) =>
  ({
    ...{
      materialId: String(id),
      materialKey: `id:${id}`,
      warehouseKey: 'id:1',
      warehouseName: 'المستودع الرئيسي',
      itemName,
      baseUnitName: 'كغ',
    },
    ...{ quantity, inventoryValueBase, averageCostBase: inventoryValueBase / quantity },
  }) as InventoryValuationRow;

const valuation = (rows: InventoryValuationRow[]) => ({
  ...{ ok: true as const, local: false as const, source: 'sqlserver' as const, rows, movements: [] },
  ...{ cached: false as const, refreshing: false as const, toDate: null, baseCurrencyName: 'USD' },
  totalInventoryValue: 0,
});

test('The stock of a warehouse, in the order of names; Enter opens what moved a material there', async () => {
  const { page, lastArgument, timesAsked, emit } = await openPage(
    'warehouse-stock&warehouseId=1&warehouseName=قبل التسمية',
    {
      listWarehouseCards: {
        ok: true,
        count: 1,
        warehouses: [{ id: 1, warehouseName: 'المستودع الرئيسي' } as WarehouseCard],
      },
      getInventoryCostValuation: valuation([
        row(10, 'مادة 10', 4, 0.01),
        row(2, 'مادة 2 بكر ممتاز من الساحل', 12_500_000, 1_500_000_000),
      ]),
    },
    { width: 1366, height: 768 },
  );
  await page.getByText('مادة 10').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/stock.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);
  expect(await page.getByRole('row').nth(1).textContent()).toContain('12,500,000.00120.001,500,000,000.00');
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await expect
    .poll(() => lastArgument('openMaterialStatementPreviewWindow'))
    .toMatchObject({ materialId: '10', materialName: 'مادة 10', warehouseName: 'المستودع الرئيسي' });
  await emit('onWarehouseStockChanged', { database: 'x', source: 'stock' });
  await expect.poll(() => timesAsked('getInventoryCostValuation')).toBe(2);
  expect(lastArgument('getInventoryCostValuation')).toMatchObject({
    warehouseName: 'المستودع الرئيسي',
    force: false,
  });
  await page.getByRole('button', { name: 'تحديث المخزون' }).click();
  await expect.poll(() => lastArgument('getInventoryCostValuation')).toMatchObject({ force: true });
});
