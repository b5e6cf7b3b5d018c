/** What the lines `l` of derived entries show. */

/** Their total is asked for first: texts take long to compare in all the others. */
const unlessDifference = (entry: string, amount: string, ofDifference: string): string =>
  `CASE WHEN ${entry}.foreign_total = 0 AND ${entry}.source_type = N'realized_fx_settlement'
    THEN ${ofDifference} ELSE ${amount} END`;

/**
 * In the currency of their document. A realised exchange difference changes what a party's account is worth, and no amount of
 * any currency: its line, the first, counts in base currency alone. The gain or loss beside it is an amount like any other.
 */
export function postedAmounts(entry: string): Record<'currency_name' | 'debit' | 'credit', string> {
  const ofResult = (amount: string, ofParty: string) =>
    `CASE l.line_no WHEN 1 THEN ${ofParty} ELSE ${amount} END`;
  const currency = `${entry}.currency_name`;
  return {
    currency_name: unlessDifference(entry, currency, ofResult(currency, "N''")),
    debit: unlessDifference(entry, 'l.foreign_debit', ofResult('l.base_debit', '0')),
    credit: unlessDifference(entry, 'l.foreign_credit', ofResult('l.base_credit', '0')),
  };
}

/** As the entry itself shows them: that of a difference is in base currency. */
export const entryAmounts = (entry: string): string =>
  `${unlessDifference(entry, 'l.foreign_debit', 'l.base_debit')} AS debit,
  ${unlessDifference(entry, 'l.foreign_credit', 'l.base_credit')} AS credit`;
