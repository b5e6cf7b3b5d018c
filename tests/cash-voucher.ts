/** Receipts and payments as their window sends them: typed in one currency, stored in that of the account's card. */
import type { JournalEntryForm } from '../src/contract/journal-records.ts';
import { saveSqlServerDocument } from '../src/data/saving/save-path.ts';
import { entryForm } from '../src/documents/testing/entries.ts';
import { rowsToSave } from '../src/ui/screens/voucher-entry/voucher-rows.ts';
import { blankLine } from '../src/ui/screens/voucher-entry/voucher-state.ts';
import { voucherVariants } from '../src/ui/screens/voucher-entry/voucher-variants.ts';

interface Money {
  currencyName: string;
  equivalentRate: string;
  exchangeRate: string;
}

interface CashVoucher {
  id?: number;
  account: string;
  entryDate: string;
  amount: number;
  typed: Money;
  ofAccount: Money;
  ofCash: Money;
  isDraft?: boolean;
  /** The box, or a bank. */
  cash?: string;
}

/** Answers its id. */
export async function saveCashVoucher(
  type: 'receipt' | 'payment',
  {
    id,
    account,
    entryDate,
    amount,
    typed,
    ofAccount,
    ofCash,
    isDraft,
    cash: cashAccountName = '131',
  }: CashVoucher,
): Promise<number> {
  const { cash } = voucherVariants[type];
  const { rows, entered } = rowsToSave(
    {
      pattern: null,
      ...typed,
      entryDate,
      description: '',
      cashAccountName,
      cashCurrency: ofCash,
      cashCenter: null,
      electronicSigned: false,
      commercialPaper: '',
      lines: [
        {
          ...blankLine(1),
          account,
          ...(ofAccount.currencyName !== typed.currencyName && ofAccount),
          [cash!.side]: String(amount),
        },
      ],
    },
    cash,
  );
  const form: JournalEntryForm = {
    ...entryForm({ entryDate, ...typed, rows: [...rows], ...(isDraft && { properties: [] }) }),
    ...(id && { id }),
    voucherType: type,
    cashAccountName,
    headerDetails: { entered },
  };
  return (await saveSqlServerDocument('journal-entry', form)).id;
}
