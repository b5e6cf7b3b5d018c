/** How long a clerk waits for the windows of entries, in a company of 50,000 invoices and 5,000 accounts. */
import { openLargeProgram } from '../../../../tests/large-program.ts';

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await openLargeProgram();
  const receipt = await program.timeOpening('receipt-voucher', 'openReceiptVoucherWindow');
  row('Receipt: request to a window that takes keys', receipt, '150 ms');
  const journal = await program.timeOpening('journal-entry', 'openJournalEntryWindow');
  row('Journal entry: request to a window that takes keys', journal, '150 ms');
  await program.close();
}
