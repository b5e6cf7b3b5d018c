import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import { printPage, wordsOf } from '../../../../tests/printed-page.ts';
import type { ManufacturingMovement } from '../../../contract/manufacturing-records.ts';

const movement = (id: number, more: Partial<ManufacturingMovement> = {}): ManufacturingMovement => ({
  ...{ id, number: `MF-${String(id).padStart(4, '0')}`, date: '2026-05-14' },
  outputWarehouse: 'مستودع المواد الأولية في المنطقة الصناعية',
  inputWarehouse: 'الرئيسي',
  consumed: { names: 'سماق، سمسم محمص', quantity: 105 },
  produced: { names: 'خلطة زعتر حلبي مع السمسم المحمص والفستق', quantity: 100 },
  ...{ materialCost: 61.35, extraCosts: 160, notes: 'الفرق في الوزن من رطوبة الزعتر' },
  ...more,
});

test('the movements follow what is saved, and stand on paper as they are shown', async () => {
  const movements = Array.from({ length: 40 }, (_, index) => movement(40 - index));
  movements[0]!.materialCost = 125_000_000.25;
  const { page, emit, lastArgument } = await openPage(
    'manufacturing-movements&fromDate=2026-05-01&toDate=2026-05-31',
    {
      getManufacturingOperations: () => ({
        ...{ ok: true, count: movements.length, operations: [] },
        movements: [...movements],
      }),
    },
    { width: 1366, height: 728 },
  );
  const rows = page.getByRole('grid', { name: 'حركات التصنيع' }).getByRole('row');
  await expect.poll(() => rows.nth(1).textContent()).toContain('MF-0040');
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/movements.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);

  expect(lastArgument('getManufacturingOperations')).toMatchObject({
    movements: { fromDate: '2026-05-01', toDate: '2026-05-31' },
  });
  movements.unshift(movement(41));
  await emit('onManufacturingMovementsChanged', { database: 'MorDb001', source: 'save' } as never);
  await expect.poll(() => rows.nth(1).textContent()).toContain('MF-0041');
  movements[0]!.materialCost = 1640;
  await emit('onAccountingDocumentsChanged', { documentType: 'purchase-invoice', action: 'save' } as never);
  await expect.poll(() => rows.nth(1).textContent()).toContain('1,640.00');

  const { texts } = await printPage(page);
  const cells = await rows.nth(2).getByRole('gridcell').allTextContents();
  expect(cells.length).toBe(8);
  expect(cells.flatMap(wordsOf).filter((word) => !texts.join(' ').includes(word))).toEqual([]);
  expect(texts.length).toBeGreaterThan(1);
});
