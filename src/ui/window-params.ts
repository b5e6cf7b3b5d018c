/** What the host tells a window in its address. */

import { todayIsoDate } from '../shared/dates.ts';
import type { DocumentPattern } from '../shared/documents/document-patterns.ts';
import { parseStoredJsonObject } from '../shared/values.ts';

const address = new URLSearchParams(globalThis.location?.search);

/** Empty when the address lacks it. */
export const readWindowParam = (name: string): string => address.get(name) ?? '';

const readParams = <Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, readWindowParam(name)])) as Record<Name, string>;

/** What a picker or directory is to search at first. */
export const readSearchParam = () => readWindowParam('search');

export const readWarehouseParams = () => readParams('warehouseId', 'warehouseNumber', 'warehouseName');

export const readInvoiceWindowParams = () =>
  readParams('invoiceId', 'invoiceNumber', 'invoicePosition', 'patternId', 'salesOrderId', 'purchaseOrderId');

export const readStockDocumentParams = () =>
  readParams('documentId', 'documentNumber', 'documentPosition', 'patternId');

/** The pattern that the host hands to a document's window, so that its first picture waits for nothing. */
export function readInitialPatternParam(): DocumentPattern | null {
  const pattern = parseStoredJsonObject(readWindowParam('initialPattern'), null);
  return pattern as DocumentPattern | null;
}

export const readEntryWindowParams = () => readParams('entryId', 'entryNumber', 'patternId');

export const readAccountCardQuery = () =>
  readParams(
    'action',
    'accountId',
    'accountNumber',
    'accountName',
    'parentAccountName',
    'finalAccountName',
    'currencyName',
    'partyType',
  );

export const readMaterialCardParams = () =>
  readParams('materialId', 'materialNumber', 'materialName', 'groupName');

export const readMaterialGroupParams = () =>
  readParams('action', 'groupId', 'groupNumber', 'groupName', 'parentGroupName');

export const readBomCardParams = () => readParams('action', 'bomId');

export const readPartyCardParams = () =>
  readParams('accountId', 'accountNumber', 'accountName', 'partyType', 'currencyName', 'notes');

/** Today, or the last day of the file's year once that was ended: nothing of the file lies behind it. */
export const lastReportDay = (): string => {
  const endedYear = readWindowParam('endedYear');
  return endedYear ? `${endedYear}-12-31` : todayIsoDate();
};

/** From the first of January on, unless the address says otherwise. */
export function readReportPeriodParams(today = lastReportDay()): { fromDate: string; toDate: string } {
  return {
    fromDate: readWindowParam('fromDate') || `${today.slice(0, 4)}-01-01`,
    toDate: readWindowParam('toDate') || today,
  };
}

/** The material and the limits of its statement. */
export const readMaterialStatementParams = () => ({
  ...readReportPeriodParams(),
  ...readParams('materialId', 'materialNumber', 'materialName', 'accountId', 'accountNumber', 'accountName'),
  ...readParams('warehouseName', 'unitName', 'currencyName'),
  showWarehouse: readWindowParam('showWarehouse') === '1',
  showUnit: readWindowParam('showUnit') === '1',
  reportTitle: readWindowParam('reportTitle') || 'كشف مادة',
});

export type MaterialStatementRequest = ReturnType<typeof readMaterialStatementParams>;

export const readMaterialReportParams = () => ({
  ...readReportPeriodParams(),
  ...readParams('customerId', 'customerNumber', 'customerName'),
  ...readParams('materialId', 'materialNumber', 'materialName', 'groupId', 'groupNumber', 'groupName'),
});
