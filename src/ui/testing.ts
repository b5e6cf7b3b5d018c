/** Records as the host lists them, for tests of pages. */

import type { AccountCard, WarehouseCard } from '../contract/records.ts';

export const accountCard = (
  id: number,
  accountNumber: string,
  accountName: string,
  parentAccountName = '',
  partyType = '',
): AccountCard => ({
  id,
  accountNumber,
  accountName,
  parentAccountName,
  finalAccountName: 'الميزانية',
  currencyName: 'USD',
  requireCostCenter: false,
  defaultCostCenterId: '',
  defaultCostCenter: '',
  partyType,
  renewalDate: '2027-01-01',
  notes: '',
});

export const warehouseCard = (id: number, warehouseName: string, keeperName = ''): WarehouseCard => ({
  id,
  warehouseNumber: `W-${id}`,
  warehouseName,
  keeperName,
  phone: '0944',
  address: 'حلب',
  notes: 'قديم',
  isActive: true,
});
