/** What every customer stands at today. */

import { useState } from 'react';
import { BalancesWindow, balancesForm } from '../../kits/report/balances-window.tsx';
import type { ScreenProps } from '../../routes.ts';
import { customerBalancesLoader } from './customer-balances.ts';

const customerBalances = balancesForm('أرصدة الزبائن', 'لا توجد أرصدة زبائن', 'اسم الزبون');

export default function CustomerBalancesWindow({ onClose }: ScreenProps) {
  const [load] = useState(customerBalancesLoader);
  return <BalancesWindow form={customerBalances} load={load} onClose={onClose} />;
}
