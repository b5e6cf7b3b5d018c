import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { WarehouseCard } from '../../../contract/records.ts';
import { warehouseCard } from '../../testing.ts';

const warehouses = [
  warehouseCard(1, 'الرئيسي', 'سامر'),
  warehouseCard(2, 'الفرع', 'ليلى'),
  warehouseCard(5, 'الساحل', 'سامر'),
];
const host = { listWarehouseCards: { ok: true as const, count: 3, warehouses } };
const picked = (id: number) => {
  const { warehouseNumber, warehouseName, keeperName, address } = warehouses.find((card) => card.id === id)!;
  return { id, warehouseNumber, warehouseName, keeperName, address };
};

test('the picker hands back a warehouse by keyboard, by double click and by its button', async () => {
  const { page, requests, emit } = await openPage('warehouse-picker', host, { width: 600, height: 320 });
  const choices = () =>
    requests.filter(({ name }) => name === 'selectWarehouseCard').map(({ argument }) => argument);
  const confirm = page.getByRole('button', { name: 'موافق' });
  await page.getByText('الساحل').waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  expect(await confirm.isDisabled()).toBe(true);

  await page.keyboard.type('سامر'); // a keeper, whom the picker doesn't even show
  await page.getByText('الفرع').waitFor({ state: 'detached' });
  await page.keyboard.press('Enter');
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expect.poll(choices).toEqual([picked(5)]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/warehouse-picker.png` });

  await emit('onLookupSearchRequested', { window: 'warehouse-picker', search: 'فرع' });
  await page.getByText('الفرع').waitFor();
  await page.getByText('الساحل').waitFor({ state: 'detached' });
  await confirm.click(); // the choice stays while the search hides it
  await expect.poll(choices).toEqual([picked(5), picked(5)]);
  await page.getByText('الفرع').dblclick();
  await expect.poll(choices).toEqual([picked(5), picked(5), picked(2)]);
});

test('the directory says why it is empty', async () => {
  const { page } = await openPage('warehouse-directory&search=سامر', host);
  await expect.poll(() => page.getByRole('row').count()).toBe(3);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/warehouse-directory.png` });
  await page.getByRole('textbox').fill('لا شيء');
  await page.getByText('لا توجد مستودعات').waitFor();

  const failing = await openPage('warehouse-directory', { listWarehouseCards: { ok: false } });
  await failing.page.getByText('تعذر قراءة المستودعات').waitFor();
});

test('the list follows what other windows save', async () => {
  const listed: WarehouseCard[] = [];
  const { page, emit } = await openPage('warehouse-directory', {
    listWarehouseCards: () => ({ ok: true, count: listed.length, warehouses: [...listed] }),
  });
  await page.getByText('لا توجد مستودعات').waitFor();
  listed.push(...warehouses);
  await emit('onAccountingDocumentsChanged', {
    documentType: 'material-card',
    database: '',
    action: 'create',
  });
  expect(await page.getByText('لا توجد مستودعات').count()).toBe(1);
  await emit('onAccountingDocumentsChanged', {
    documentType: 'warehouse-card',
    database: '',
    action: 'create',
  });
  await page.getByText(warehouses[0]!.warehouseName).waitFor();
});
