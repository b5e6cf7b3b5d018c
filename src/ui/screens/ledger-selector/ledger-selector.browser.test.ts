import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { AccountCard } from '../../../contract/records.ts';

const card = (id: number, accountNumber: string, accountName: string, partyType = '') =>
  ({ id, accountNumber, accountName, parentAccountName: '', currencyName: 'USD', partyType }) as AccountCard;
const accounts = [
  card(1, '131', 'الصندوق'),
  card(2, '1211', 'سامر', 'customer'),
  card(3, '1212', 'سامر الحلبي', 'customer'),
];
const answers = {
  listAccountCards: { ok: true as const, count: accounts.length, accounts },
  listCurrencies: { ok: true as const, loading: false as const, currencies: [] },
  getActiveDatabase: { name: '', file: '', database: 'x', provider: '', currencyName: 'SYP' },
};
const size = { width: 660, height: 320 };

test('A part of a name and Enter find the account, and Enter again shows its ledger', async () => {
  const { page, lastArgument, timesAsked } = await openPage('ledger-selector', answers, size);
  await page.keyboard.type('صند');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.getByRole('textbox', { name: 'الحساب' }).inputValue()).toBe('الصندوق - 131');
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.keyboard.press('Enter');
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('openLedgerPreviewWindow')).toMatchObject({
    accountId: 1,
    accountNumber: '131',
    accountName: 'الصندوق',
    customerId: '',
    currencyName: '',
  });
});

test('A text that several accounts hold asks the picker, and its choice fills the field', async () => {
  const { page, requests, lastArgument, emit } = await openPage('ledger-selector', answers, size);
  await page.keyboard.type('121');
  await page.getByRole('button', { name: 'استعراض' }).click();
  await page.getByRole('alert').getByText('يوجد أكثر من حساب مطابق').waitFor();
  await expect.poll(() => lastArgument('openAccountPickerWindow')).toEqual({ search: '121' });
  await emit('onAccountSelected', { ...accounts[1]!, partyType: 'customer' });
  // Of a customer account, one customer's movements can be wanted.
  const customer = page.getByRole('textbox', { name: 'الزبون' });
  await customer.fill('لا أحد');
  await customer.press('Enter');
  await page.getByRole('alert').getByText('لا يوجد زبون مطابق').waitFor();
  await customer.press('ArrowDown');
  await emit('onAccountSelected', accounts[0]!);
  await page.getByRole('alert').getByText('اختر زبوناً فقط').waitFor();
  expect(requests.some(({ name }) => name === 'openLedgerPreviewWindow')).toBe(false);
  await page.getByRole('textbox', { name: 'الحساب' }).fill('صندوق');
  expect(await customer.count()).toBe(0);
});
