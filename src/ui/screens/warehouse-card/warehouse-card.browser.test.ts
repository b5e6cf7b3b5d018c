import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { WarehouseCard } from '../../../contract/records.ts';
import { warehouseCard } from '../../testing.ts';

const warehouses = [
  warehouseCard(1, 'الرئيسي', 'سامر'),
  warehouseCard(4, 'الفرع الشمالي'),
  warehouseCard(9, 'فرع الساحل'),
];
const listed = { ok: true as const, count: 3, warehouses };
const saved = { ok: true as const, queued: false as const, offline: false as const };

test('a card leads through the warehouses, finds, saves and deletes them', async () => {
  const { page, requests, lastArgument } = await openPage(
    'warehouse-card',
    {
      listWarehouseCards: listed,
      saveWarehouseCard: (card) => ({
        ...saved,
        warehouse: { ...warehouses[0]!, ...(card as WarehouseCard), id: Number(card.id ?? 10) },
      }),
      deleteWarehouseCard: (card) => ({
        ...saved,
        warehouse: { warehouseNumber: `W-${typeof card === 'object' ? card.id : ''}` },
      }),
    },
    { width: 760, height: 360 },
  );
  const position = page.getByLabel('رقم السجل أو اسم المستودع');
  const name = page.getByLabel('اسم المستودع', { exact: true });
  const status = page.locator('.status');
  const button = (text: string) => page.getByRole('button', { name: text, exact: true });
  await expect.poll(() => position.inputValue()).toBe('4');
  expect(await name.evaluate((element) => element === document.activeElement)).toBe(true);
  expect(await findAccessibilityFaults(page)).toEqual([]);

  // A new one
  await button('حفظ').click();
  expect(await status.innerText()).toBe('رقم المستودع مطلوب');
  await page.keyboard.type('W-10');
  await name.fill('  المعرض ');
  await button('حفظ').click();
  await page.getByRole('button', { name: 'تأكيد الحفظ' }).click();
  await expect.poll(() => status.innerText()).toBe('تم الحفظ W-10');
  await expect
    .poll(() => requests.findLast(({ name }) => name === 'saveWarehouseCard')?.argument)
    .toMatchObject({ id: null, warehouseNumber: 'W-10', isActive: true });

  // Passing through the position's box keeps what has been typed
  await name.fill('المعرض الكبير');
  await position.focus();
  await name.focus();
  expect(await name.inputValue()).toBe('المعرض الكبير');

  // Enter leads on. Only a whole name finds its record, and never over what has been typed.
  await name.press('Enter');
  await page.getByLabel('أمين المستودع').and(page.locator(':focus')).waitFor();
  expect([await name.inputValue(), await position.inputValue()]).toEqual(['المعرض الكبير', '4']);
  // Neither another record nor a new one takes its place unasked.
  await position.fill('1');
  await position.press('Enter');
  await button('متابعة التحرير').click();
  expect([await name.inputValue(), await position.inputValue()]).toEqual(['المعرض الكبير', '4']);
  await button('جديد').click();
  await button('المتابعة بدون حفظ').click();
  await page.getByLabel('أمين المستودع').fill('ليلى');
  await name.fill('الرئيسي');
  await name.press('Enter');
  expect([await status.innerText(), await position.inputValue()]).toEqual([
    'اسم المستودع مستخدم بالفعل',
    '5',
  ]);
  await button('جديد').click();
  await button('المتابعة بدون حفظ').click();
  await name.fill('الفرع');
  await name.press('Enter');
  expect(await position.inputValue()).toBe('5');
  await name.fill('الرئيسي');
  await name.press('Enter');
  expect(await position.inputValue()).toBe('1');
  await position.fill('فرع');
  await position.press('Enter');
  await expect.poll(() => lastArgument('openWarehouseDirectoryWindow')).toEqual({ search: 'فرع' });
  await position.fill('99');
  await position.press('Enter');
  expect(await position.inputValue()).toBe('5');
  expect(await button('التالي').isDisabled()).toBe(true);

  // The next one takes the place of a deleted one
  await position.fill('2');
  await position.press('Tab');
  await button('حذف').click();
  await page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  await expect.poll(() => status.innerText()).toBe('تم حذف W-4');
  expect(await name.inputValue()).toBe('فرع الساحل');
  await name.fill('فرع اللاذقية');
  await button('حفظ').click();
  await page.getByRole('button', { name: 'تأكيد التعديل' }).click();
  await expect
    .poll(() => lastArgument('saveWarehouseCard'))
    .toEqual({ ...warehouses[2], warehouseName: 'فرع اللاذقية' });
});

test('nothing is saved before the warehouses were read', async () => {
  let isReadable = false;
  const { page } = await openPage('warehouse-card', {
    listWarehouseCards: () => (isReadable ? listed : { ok: false, error: '', count: 0, warehouses: [] }),
  });
  const status = page.locator('.status');
  const save = page.getByRole('button', { name: 'حفظ', exact: true });
  await expect.poll(() => status.innerText()).toBe('تعذر قراءة المستودعات');
  await page.getByLabel('رقم المستودع').fill('W-4');
  await page.getByLabel('اسم المستودع', { exact: true }).fill('المعرض');
  await save.click();
  await expect.poll(() => status.innerText()).toBe('تعذر قراءة المستودعات');
  isReadable = true;
  await save.click();
  await expect.poll(() => status.innerText()).toBe('رقم المستودع مستخدم بالفعل');
  expect(await page.getByRole('button', { name: 'تأكيد الحفظ' }).count()).toBe(0);
});

test('what was typed stays when the list comes late, a save fails or a delete was refused in a dialog', async () => {
  let answerList = () => {};
  const { page } = await openPage('warehouse-card', {
    listWarehouseCards: () => new Promise((done) => (answerList = () => done(listed))) as never,
    saveWarehouseCard: { ok: false, error: 'تعذر الاتصال بالخادم' },
    deleteWarehouseCard: { ok: false, error: 'المستودع مستخدم', nativeAlertShown: true },
  });
  const number = page.getByLabel('رقم المستودع');
  await number.fill('w-9');
  await page.getByLabel('اسم المستودع', { exact: true }).fill('جديد');
  answerList();
  await expect.poll(() => page.getByLabel('رقم السجل').inputValue()).toBe('4');
  await page.getByRole('button', { name: 'حفظ', exact: true }).press('Enter');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('.status').innerText()).toBe('رقم المستودع مستخدم بالفعل');
  await number.fill('W-5');
  await page.getByRole('button', { name: 'حفظ', exact: true }).press('Enter');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('.status').innerText()).toBe('تعذر الاتصال بالخادم');
  expect(await number.inputValue()).toBe('W-5');

  await page.getByRole('button', { name: 'السابق', exact: true }).click();
  await page.getByRole('button', { name: 'المتابعة بدون حفظ' }).click();
  await page.getByRole('button', { name: 'حذف' }).click();
  await page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  await expect.poll(() => page.locator('.status').innerText()).toBe('');
  expect(await number.inputValue()).toBe('W-9');
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/warehouse-card.png` });
});

test('one can type on while a card is being saved, and goes on to another once it is', async () => {
  let answerSave = (_?: object) => {};
  const { page } = await openPage('warehouse-card', {
    listWarehouseCards: listed,
    saveWarehouseCard: (card) =>
      new Promise((done) => {
        const warehouse = { ...warehouses[0]!, ...(card as WarehouseCard) };
        answerSave = (answer = { ...saved, warehouse }) => done(answer);
      }) as never,
  });
  const [keeper, position] = [page.getByLabel('أمين المستودع'), page.getByLabel('رقم السجل')];
  const save = async () => {
    await page.getByRole('button', { name: 'حفظ', exact: true }).click();
    await page.getByRole('button', { name: 'تأكيد التعديل' }).click();
    await page.getByRole('button', { name: 'جاري الحفظ' }).waitFor();
  };
  await position.fill('1');
  await position.press('Enter');
  await save();
  await keeper.fill('ليلى');
  answerSave();
  await page.getByText('تم الحفظ W-1').waitFor();
  expect(await keeper.inputValue()).toBe('ليلى');

  const goOn = page.getByRole('button', { name: 'التالي', exact: true });
  await save();
  await goOn.click();
  answerSave({ ok: false, error: 'تعذر الاتصال بالخادم' });
  await page.getByRole('button', { name: 'متابعة التحرير' }).click();
  expect([await position.inputValue(), await keeper.inputValue()]).toEqual(['1', 'ليلى']);
  await save();
  await goOn.click();
  answerSave();
  await expect.poll(() => position.inputValue()).toBe('2');
  expect(await keeper.inputValue()).toBe('');
});

test('a new card waits for the one before: what is refused stays as it was typed', async () => {
  let answerSave = (_: object) => {};
  const { page } = await openPage('warehouse-card', {
    listWarehouseCards: listed,
    saveWarehouseCard: () => new Promise((done) => (answerSave = done as never)),
  });
  const name = page.getByLabel('اسم المستودع', { exact: true });
  const saveAndGoOn = async () => {
    await page.keyboard.press('Control+s');
    await page.getByRole('button', { name: 'تأكيد الحفظ' }).click();
    await page.getByRole('button', { name: 'جاري الحفظ' }).waitFor();
    await page.getByRole('button', { name: 'جديد' }).click();
  };
  await page.getByLabel('رقم المستودع').fill('W-20');
  await name.fill('المعرض');
  await saveAndGoOn();
  answerSave({ ok: false, error: 'تعذر الاتصال بالخادم' });
  await page.getByText('تعذر الاتصال بالخادم').waitFor();
  expect(await name.inputValue()).toBe('المعرض');
  await saveAndGoOn();
  answerSave({ ...saved, warehouse: { ...warehouseCard(20, 'المعرض'), warehouseNumber: 'W-20' } });
  await expect.poll(() => page.getByLabel('رقم السجل').inputValue()).toBe('5');
  expect(await name.inputValue()).toBe('');
  await page.getByLabel('رقم المستودع').and(page.locator(':focus')).waitFor();
});

test('a save keeps what another desktop has changed meanwhile', async () => {
  const [main, ...others] = warehouses as [WarehouseCard, ...WarehouseCard[]];
  let now = main;
  const { page, requests } = await openPage('warehouse-card', {
    listWarehouseCards: () => ({ ...listed, warehouses: [now, ...others] }),
    saveWarehouseCard: (card) => ({ ...saved, warehouse: card as WarehouseCard }),
  });
  await page.getByLabel('رقم السجل').fill('1');
  await page.getByLabel('رقم السجل').press('Enter');
  now = { ...main, warehouseName: 'المستودع الكبير' };
  await page.getByLabel('أمين المستودع').fill('ليلى');
  await page.getByRole('button', { name: 'حفظ', exact: true }).click();
  await page.getByRole('button', { name: 'تأكيد التعديل' }).click();
  await page.getByText('تم الحفظ').waitFor();
  await expect
    .poll(() => requests.findLast(({ name }) => name === 'saveWarehouseCard')?.argument)
    .toEqual({ ...now, keeperName: 'ليلى' });
  expect(await page.getByLabel('اسم المستودع', { exact: true }).inputValue()).toBe('المستودع الكبير');
});

test('a second click on «حفظ», while the other cards are still being read, asks nothing more', async () => {
  let answer = () => {};
  const line = new Promise<void>((done) => (answer = done));
  const { page } = await openPage('warehouse-card', {
    listWarehouseCards: () => line.then(() => listed),
    saveWarehouseCard: () => new Promise(() => {}),
  });
  await page.getByLabel('رقم المستودع', { exact: true }).fill('W-10');
  await page.getByLabel('اسم المستودع', { exact: true }).fill('المعرض');
  await page.getByRole('button', { name: 'حفظ' }).dblclick();
  answer();
  await page.getByRole('button', { name: 'تأكيد الحفظ' }).click();
  await page.getByRole('button', { name: 'جاري الحفظ' }).waitFor();
  expect(await page.getByRole('alertdialog').count()).toBe(0);
});
