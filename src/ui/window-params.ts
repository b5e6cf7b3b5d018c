/** What the host tells a window in its address. */

import { periodOfYear, type ReportPeriod } from '../shared/report-period.ts';
import type { LoadedPattern } from '../shared/documents/pattern-settings.ts';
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
export const readInitialPatternParam = () =>
  parseStoredJsonObject(readWindowParam('initialPattern'), null) as LoadedPattern | null;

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

/** What reports propose, worked out at each call: windows stay open over midnight. */
export const proposedPeriod = (): ReportPeriod =>
  periodOfYear({ firstDay: readWindowParam('yearFrom'), lastDay: readWindowParam('yearTo') });

/** Of the books. */
export const readMoneyDecimals = (): number => Number(readWindowParam('moneyDecimals')) || 2;

/** A name of the firm's own doesn't say that its currency has thousandths, and not every page reads the cards. */
export const readCurrencyParts = () =>
  [...new URLSearchParams(readWindowParam('currencyParts'))].map(([currencyName, partsPrecision]) => ({
    currencyName,
    partsPrecision,
  }));

/** What was proposed goes on with the days, and needn't be asked for. */
export const chosenPeriod = ({ fromDate, toDate }: ReportPeriod): Partial<ReportPeriod> => ({
  fromDate,
  ...(toDate !== proposedPeriod().toDate && { toDate }),
});

/** The file's own days, unless the address names others. */
export function readReportPeriodParams(): ReportPeriod {
  const { fromDate, toDate } = proposedPeriod();
  return {
    fromDate: readWindowParam('fromDate') || fromDate,
    toDate: readWindowParam('toDate') || toDate,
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
