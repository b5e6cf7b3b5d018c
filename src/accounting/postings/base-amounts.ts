/**
 * Entries in base currency. Each line is converted and rounded by itself, so an entry that balances can miss there by
 * a little; over a year that would add up to a trial balance that doesn't balance. Here each entry stays balanced.
 */
import {
  isEntryBalanced,
  rateToBaseFromStored,
  type ForeignAmountRow,
} from '../../shared/currencies/currency-rates.ts';
import { roundToBase } from '../../shared/currencies/decimals.ts';
import { totals } from '../../shared/documents/posting-rules.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { round } from '../../shared/values.ts';

export interface BaseAmounts {
  baseDebit: number;
  baseCredit: number;
}

/** Gives a line what the sides of its entry differ by. */
export function absorbResidue(line: BaseAmounts, entry: readonly BaseAmounts[]): void {
  const { debit, credit } = totals(entry);
  const balance = round(line.baseDebit - line.baseCredit - (debit - credit));
  line.baseDebit = Math.max(balance, 0);
  line.baseCredit = Math.max(-balance, 0);
}

/**
 * The lines of a journal entry or voucher, as its save has found them balanced. What that let pass belongs to the largest
 * amount that was converted. An entry that misses by more stays as it is.
 */
export function convertEntryToBase<Row extends ForeignAmountRow>(
  rows: readonly Row[],
): (Row & BaseAmounts)[] {
  const rates = rows.map((row) => rateToBaseFromStored(row.equivalentRate, row.exchangeRate));
  const converted = rows.map((row, index) => ({
    ...row,
    baseDebit: roundToBase(storedNumber(row.debit) * (rates[index] ?? 1)),
    baseCredit: roundToBase(storedNumber(row.credit) * (rates[index] ?? 1)),
  }));
  if (!isEntryBalanced(rows, { stored: true })) return converted;
  const foreign = converted.filter((_, index) => rates[index] !== 1);
  const size = (line: BaseAmounts) => line.baseDebit + line.baseCredit;
  const [first, ...others] = foreign.length > 0 ? foreign : converted;
  if (first) {
    const largest = others.reduce((known, line) => (size(line) > size(known) ? line : known), first);
    absorbResidue(largest, converted);
  }
  return converted;
}
