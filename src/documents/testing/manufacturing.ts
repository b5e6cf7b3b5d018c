/** Manufacturing operations of which a test names only what matters to it. The cards come from `prepareInvoices`. */
import type { ManufacturingOperationForm } from '../../contract/manufacturing-records.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';

/** A consumed or a produced line; products may name their share of the cost. */
export const worked = (
  item: string,
  quantity: number | string,
  allocationPercent: number | string = '',
  unit = 'قطعة',
) => ({ item, unit, quantity, allocationPercent });

export const saveOperation = (form: Partial<ManufacturingOperationForm> = {}) =>
  saveSqlServerDocument('manufacturing-operation', {
    operationDate: '2026-05-14',
    outputWarehouseName: 'الرئيسي',
    inputWarehouseName: 'المعرض',
    consumedItems: [worked('شاي', 2)],
    producedItems: [worked('سكر', 1)],
    ...form,
  });
