/** Records as the host lists them, for tests of pages. */

import type { ManufacturingBom } from '../contract/manufacturing-records.ts';
import type { AccountCard, MaterialCard, WarehouseCard } from '../contract/records.ts';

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

export const materialCard = (
  id: number,
  materialName: string,
  more: Partial<MaterialCard> = {},
): MaterialCard => ({
  id,
  materialNumber: `M-${id}`,
  materialName,
  groupName: 'عام',
  unitName: 'قطعة',
  unit2Name: '',
  unit2Factor: '',
  unit3Name: '',
  unit3Factor: '',
  defaultUnit: '1',
  barcodes: [],
  ...more,
});

export const productionModel = (
  id: number,
  bomName: string,
  more: Partial<ManufacturingBom> = {},
): ManufacturingBom => ({
  id,
  bomNumber: `BOM-${id}`,
  bomName,
  version: 1,
  outputMaterialId: 1,
  outputItemName: 'خلطة زعتر',
  outputUnitName: 'كغ',
  outputQuantity: 100,
  effectiveFrom: '2026-05-14',
  status: 'active',
  notes: null,
  outputs: [],
  lines: [
    {
      id: 1,
      lineNo: 1,
      materialId: 2,
      itemName: 'سماق',
      unitName: 'كغ',
      plannedQuantity: 40,
      wastePercent: 5,
    },
  ],
  extraCosts: [],
  ...more,
});
