import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/open-page.ts';
import type { MaterialCard } from '../../../contract/records.ts';
import type { MaterialQuantitiesRequest } from '../../../contract/stock-reports.ts';

const material = (id: number) =>
  ({
    ...{ id, materialNumber: `M-${id}`, materialName: `مادة ${id}` },
    ...{ groupName: '', unitName: 'قطعة', unit2Name: 'كرتونة', unit3Name: '', defaultUnit: '1' },
  }) as MaterialCard;
test('Only the rows in view ask for their quantities, and again for another warehouse', async () => {
  const asked: MaterialQuantitiesRequest[] = [];
  const materials = Array.from({ length: 5000 }, (_, index) => material(index + 1));
  const { page, emit } = await openPage(
    'material-picker&warehouseName=المعرض&except=sales-invoice:7',
    {
      listMaterialCards: { ok: true, count: materials.length, materials },
      getMaterialQuantities: (request) => {
        asked.push(request);
        const stock = request.materialIds.map((id) => ({ materialId: id, quantity: id * 1000.5 }));
        return request.warehouseName === 'حلب' ? { ok: false, error: '' } : { ok: true, stock };
      },
    },
    { width: 540, height: 420 },
  );
  const rowOf = (id: number) => page.getByRole('row', { name: `M-${id} ` });
  await rowOf(3).getByText('3,001.5').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/picker.png` });
  expect(asked[0]).toMatchObject({ warehouseName: 'المعرض', except: 'sales-invoice:7' });
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('End');
  await rowOf(5000).getByText('5,002,500').waitFor();
  expect(asked.flatMap(({ materialIds }) => materialIds).length).toBeLessThan(200);
  // What can't be read is no zero.
  await emit('onLookupSearchRequested', { window: 'material-picker', search: '', warehouseName: 'حلب' });
  await expect.poll(() => asked.at(-1)?.warehouseName).toBe('حلب');
  expect(await rowOf(5000).textContent()).toBe('M-5000مادة 5000قطعة');
});

test.each([
  ['6221031490026', { materialNumber: '6221031490026' }],
  ['500 باراسيتامول', { materialName: '500 باراسيتامول' }],
])('what nobody knows yet is what the new card is for: %s', async (text, card) => {
  const { page, requests } = await openPage(
    'material-picker',
    { listMaterialCards: { ok: true, count: 1, materials: [material(1)] } },
    { width: 540, height: 420 },
  );
  await page.getByRole('textbox', { name: 'بحث' }).fill(text);
  await page.getByRole('button', { name: 'إضافة مادة' }).click();
  const opened = () => requests.find(({ name }) => name === 'openMaterialCardWindow')?.argument;
  await expect.poll(opened).toEqual(card);
});
