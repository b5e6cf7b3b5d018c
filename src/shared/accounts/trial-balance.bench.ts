/** Two hundred thousand postings become a trial balance. */
import { createRandom } from '../testing/random.ts';
import { measure } from '../testing/measure.ts';
import { computeTrialBalance } from './trial-balance.ts';

const ACCOUNTS = 2000;
const LINES_PER_ENTRY = 4;

function makeBooks(postings: number) {
  const random = createRandom(8);
  const accounts = random.list(ACCOUNTS, (index) => ({
    id: index + 1,
    accountNumber: String(1000 + index),
    accountName: `حساب ${index}`,
    currencyName: 'USD',
  }));
  const entries = random.list(postings / LINES_PER_ENTRY, (index) => ({
    id: index,
    entryDate: `2026-${String(random.whole(1, 13)).padStart(2, '0')}-15`,
    currencyName: 'USD',
    rows: random.list(LINES_PER_ENTRY, (position) => {
      const { id, accountNumber, accountName } = random.pick(accounts);
      const amount = random.whole(1, 900);
      return {
        accountId: id,
        account: `${accountNumber} - ${accountName}`,
        debit: position % 2 ? amount : 0,
        credit: position % 2 ? 0 : amount,
      };
    }),
  }));
  return { accounts, entries };
}

export default function bench(row: (name: string, value: string, budget?: string) => void): void {
  for (const [postings, budget] of [
    [20_000, ''],
    [200_000, '300 ms'],
  ] as const) {
    const { accounts, entries } = makeBooks(postings);
    const filter = { currencyName: 'USD', fromDate: '2026-01-01', toDate: '2026-12-31' };
    row(
      `Trial balance of ${postings.toLocaleString('en')} postings`,
      measure(() => computeTrialBalance(filter, { accounts }, { entries }, null)),
      budget,
    );
  }
}
