/** Reports of the large company: from the request to the drawn rows, and how they scroll and are searched. */
import { openLargeProgram } from '../../../../tests/large-program.ts';
import { measureReport } from '../../../../tests/opened-report.ts';

export default async function bench(row: (name: string, value: string, budget?: string) => void) {
  const { page, query, close } = await openLargeProgram();
  const [account] = await query("SELECT id FROM dbo.account_cards WHERE account_number = N'41'");
  const reports = [
    {
      name: 'Ledger of 20,000 rows: request to the drawn rows',
      route: 'ledger-preview',
      request: 'openLedgerPreviewWindow',
      argument: { accountId: String(account!.id), accountNumber: '41', fromDate: '2025-10-01' },
    },
    {
      name: 'Trial balance of 130,000 postings: request to the drawn rows',
      route: 'trial-balance-preview',
      request: 'openTrialBalancePreviewWindow',
      argument: { fromDate: '2025-01-01', currencyName: 'USD' },
    },
    {
      name: 'Movements of 5,000 manufacturing operations: request to the drawn rows',
      route: 'manufacturing-movements',
      request: 'openManufacturingMovementsPreviewWindow',
      argument: { fromDate: '2025-01-01', toDate: '2026-12-31' },
    },
  ];
  for (const { name, ...report } of reports) {
    const { opening, stopped, scrolling } = await measureReport(page, report);
    row(name, opening, '1000 ms');
    row('… all windows stand still meanwhile', stopped, '50 ms');
    row('… a page further, drawn', scrolling, '50 ms');
  }
  await close();
}
