import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import { printPage, wordsOf } from '../../../../tests/printed-page.ts';
import { manufacturingOperation } from '../../testing.ts';

const long = 'خلطة زعتر حلبي مع السمسم المحمص والفستق';

test('the movements follow what is saved, and stand on paper as they are shown', async () => {
  const operations = Array.from({ length: 40 }, (_, index) =>
    manufacturingOperation(index + 1, {
      operationDate: `2026-05-${String((index % 20) + 1).padStart(2, '0')}`,
      notes: 'الفرق في الوزن من رطوبة الزعتر',
      outputWarehouseName: 'مستودع المواد الأولية في المنطقة الصناعية',
    }),
  );
  operations[39]!.producedItems[0]!.item = long;
  operations[39]!.consumedItems[0]!.total = '125000000.25';
  const { page, emit } = await openPage(
    'manufacturing-movements&fromDate=2026-05-01&toDate=2026-05-31',
    {
      getManufacturingOperations: () => ({
        ...{ ok: true, count: operations.length },
        operations: [...operations],
      }),
    },
    { width: 1366, height: 728 },
  );
  const rows = page.getByRole('grid', { name: 'حركات التصنيع' }).getByRole('row');
  await expect.poll(() => rows.nth(1).textContent()).toContain('MF-0040');
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/movements.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);

  operations.push(manufacturingOperation(41, { operationDate: '2026-05-31' }));
  await emit('onManufacturingMovementsChanged', { database: 'MorDb001', source: 'save' } as never);
  await expect.poll(() => rows.nth(1).textContent()).toContain('MF-0041');

  const { texts } = await printPage(page);
  const cells = await rows.nth(2).getByRole('gridcell').allTextContents();
  expect(cells.length).toBe(8);
  expect(cells.flatMap(wordsOf).filter((word) => !texts.join(' ').includes(word))).toEqual([]);
  expect(texts.length).toBeGreaterThan(1);
});
