/** What every account stands at today. */

import { loadLedgerSourceRows } from '../../kits/report/account-balances.ts';
import { BalancesWindow, balancesForm, untilToday } from '../../kits/report/balances-window.tsx';
import type { ScreenProps } from '../../routes.ts';

const accountBalances = balancesForm('أرصدة الحسابات', 'لا توجد أرصدة حسابات', 'اسم الحساب');

export default function AccountBalancesWindow({ onClose }: ScreenProps) {
  return (
    <BalancesWindow
      form={accountBalances}
      load={(how) => loadLedgerSourceRows(untilToday(), how)}
      onClose={onClose}
    />
  );
}
