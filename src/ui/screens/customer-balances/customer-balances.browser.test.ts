import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import { printPage } from '../../../../tests/printed-page.ts';
import type { AccountSum } from '../../../contract/journal.ts';
import type { AccountCard } from '../../../contract/records.ts';

const card = (id: number, accountNumber: string, accountName: string, partyType = '') =>
  ({ id, accountNumber, accountName, parentAccountName: '', currencyName: 'USD', partyType }) as AccountCard;
const accounts = [
  card(3, '1213', 'نور', 'customer'),
  card(2, '1212', 'ليلى', 'customer'),
  card(1, '131', 'الصندوق'),
];
const sum = (
  accountId: number | '',
  account: string,
  currencyName: string,
  debit: number,
  rate = 1,
): AccountSum => ({
  ...{ accountId, account, currencyName, debit, baseDebit: debit * rate, credit: 0, baseCredit: 0 },
});
const answers = (journal: () => AccountSum[], ready = () => Promise.resolve()) => ({
  listAccountCards: { ok: true as const, count: accounts.length, accounts },
  getJournalEntries: () =>
    ready().then(() => ({ ok: true as const, count: 0, entries: [], sums: journal() })),
  getOpeningEntries: { ok: true as const, count: 0, entries: [], sums: [sum('', 'ليلى - 1212', 'USD', 5)] },
  getActiveDatabase: { name: '', file: '', database: 'x', provider: '', currencyName: 'USD' },
});
const size = { width: 900, height: 560 };

test('Customers without movements are listed; balances of the day are shown until the new ones are there', async () => {
  let paid = 40;
  let counted = Promise.resolve();
  const host = answers(
    () => [sum(2, '', 'EUR', paid, 1.25), sum(1, '', 'USD', 900)],
    () => counted,
  );
  const { page } = await openPage('customer-balances', host, size);
  const rows = () => page.getByRole('row').allTextContents();
  await expect
    .poll(rows)
    .toEqual(['رقم الحساباسم الزبونمديندائنالرصيد', '1212ليلى55.000.0055.00', '1213نور0.000.000.00']);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/customer-balances.png` });

  paid = 80;
  let count = () => {};
  counted = new Promise((done) => (count = done));
  await page.reload();
  await expect.poll(async () => (await rows())[1]).toBe('1212ليلى55.000.0055.00');
  const print = page.getByRole('button', { name: 'طباعة' });
  const marked = page.getByText('هذه أرقام سابقة');
  expect([await marked.isVisible(), await print.isDisabled()]).toEqual([true, true]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/former-balances.png` });
  count();
  await expect.poll(async () => (await rows())[1]).toBe('1212ليلى105.000.00105.00');
  expect([await marked.isVisible(), await print.isDisabled()]).toEqual([false, false]);
});

test.each(['customer-balances', 'account-balances'])(
  '%s left open show what was received since, without being read for each document',
  async (route) => {
    let owed = 40;
    const { page, emit, timesAsked } = await openPage(
      route,
      answers(
        () => [sum(2, '', 'USD', owed)],
        () => pause(50),
      ),
      size,
    );
    const row = page.getByRole('row', { name: 'ليلى' });
    await expect.poll(() => row.textContent()).toBe('1212ليلى45.000.0045.00');
    const before = timesAsked('getJournalEntries');
    for (owed = 39; owed >= 30; owed -= 1) {
      await emit('onAccountingDocumentsChanged', {
        documentType: 'journal-entry',
        database: 'x',
        action: 'create',
      });
      await pause(30);
    }
    owed = 30;
    await expect.poll(() => row.textContent()).toBe('1212ليلى35.000.0035.00');
    expect(timesAsked('getJournalEntries') - before).toBeLessThan(4);
  },
);

test.each(['account-balances', 'trial-balance-preview&currencyName=USD'])(
  '%s lists the accounts that moved',
  async (route) => {
    const { page } = await openPage(
      route,
      answers(() => [sum(1, '', 'USD', 900.5)]),
      size,
    );
    await expect
      .poll(() => page.getByRole('row').allTextContents())
      .toEqual(['رقم الحساباسم الحسابمديندائنالرصيد', '131الصندوق900.500.00900.50', '1212ليلى5.000.005.00']);
    if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/${route.split('&')[0]}.png` });
  },
);

test('An empty account field shows the trial balance of all accounts', async () => {
  const { page, lastArgument, timesAsked } = await openPage(
    'trial-balance-selector',
    { ...answers(() => []), listCurrencies: { ok: true, loading: false, currencies: [] } },
    { width: 820, height: 280 },
  );
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/trial-balance-selector.png` });
  await page.getByText('كل العملات').waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('openTrialBalancePreviewWindow')).toMatchObject({
    accountId: '',
    accountNumber: '',
    accountName: '',
    currencyName: '',
  });
});

test('totals never stand alone on the last sheet', async () => {
  let shown = 90;
  const { page } = await openPage('customer-balances', {
    ...answers(() => []),
    listAccountCards: () => ({
      ok: true as const,
      count: shown,
      accounts: Array.from({ length: shown }, (_, id) =>
        card(id + 1, `${1000 + id}`, `زبون ${id}`, 'customer'),
      ),
    }),
  });
  const print = async () => {
    await expect.poll(() => page.getByRole('grid').getAttribute('aria-rowcount')).toBe(`${shown + 1}`);
    const { texts } = await printPage(page);
    return texts.map((text) => text.match(/زبون \d/g)?.length ?? 0);
  };
  const [first, second] = await print();
  shown = first! + second!;
  await page.reload();
  expect(await print()).toEqual([first, second! - 1, 1]);
});
