/** Records as the host lists them, for tests of pages. */

import type { ManufacturingBom, ManufacturingOperation } from '../contract/manufacturing-records.ts';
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
  updatedAt: '',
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
  updatedAt: '',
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
  updatedAt: '',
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
  updatedAt: '',
  ...more,
});

const operationLine = (
  id: number,
  item: string,
  quantity: string,
  total: string,
  allocationPercent = '',
) => ({
  ...{ id, item, materialId: id, unit: 'كغ', quantity, allocationPercent, total },
  cost: String(Number(total) / Number(quantity)),
});

export const manufacturingOperation = (
  id: number,
  more: Partial<ManufacturingOperation> = {},
): ManufacturingOperation => {
  const consumedItems = [operationLine(2, 'سماق', '45', '30'), operationLine(3, 'سمسم محمص', '60', '31.35')];
  const producedItems = [operationLine(1, 'خلطة زعتر', '100', '221.35', '100')];
  return {
    id,
    operationNumber: `MF-${String(id).padStart(4, '0')}`,
    operationDate: '2026-05-14',
    ...{ warehouseId: 1, warehouseName: 'المواد الأولية' },
    ...{ outputWarehouseId: 1, outputWarehouseName: 'المواد الأولية' },
    ...{ inputWarehouseId: 2, inputWarehouseName: 'الرئيسي' },
    ...{ inputPatternId: 'raw-materials-out', outputPatternId: 'ready-product-in' },
    ...{ notes: '', bomId: '', productionOrderId: '', postingStatus: 'posted', createdAt: '' },
    updatedAt: '',
    ...{ plannedInputQuantity: '', plannedOutputQuantity: '', scrapQuantity: '5', plannedCost: '' },
    ...{ actualCost: '221.35', varianceCost: '', yieldPercent: '95.2381' },
    ...{ consumedItems, producedItems, consumedItem: consumedItems[0]!, producedItem: producedItems[0]! },
    extraCosts: [
      {
        ...{ id: 1, description: 'وردية الأربعاء والخميس', account: '512 - أجور عمال الإنتاج', accountId: 5 },
        ...{ amount: '160', amountBase: 160, currencyName: 'USD' },
        ...{ equivalentRate: '1.0000000000', exchangeRate: '1.0000000000' },
      },
    ],
    ...more,
  };
};
