/** What windows show of a document that waits on this desktop: the same fields as of a stored one. */
import { normalizeCurrencyCode } from '../../shared/currencies/currencies.ts';
import { getDocumentDateValue } from '../../shared/dates.ts';
import {
  isDocumentKind,
  normalizeJournalVoucherType,
  type DocumentKind,
} from '../../shared/documents/document-kinds.ts';
import { cleanNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord, isSetFlag } from '../../shared/values.ts';
import { copyRowsWithIds, type DocumentRecord } from '../saving/document-services.ts';
import { getBaseCurrencyName, session } from '../session.ts';

/**
 * A shape gets the typed document and its number and returns only the fields that its kind needs
 * cleaned, defaulted or renumbered. createOfflineDocumentRecord lays them over the payload, so a
 * shape need not repeat what may stay as typed.
 */
type Shape = (typed: DocumentRecord, number: string) => DocumentRecord;

/**
 * Each name becomes a key of the result even when the payload lacks it, because the missing value
 * is cleaned as well. A reader therefore finds the field on the record in either case.
 */
const texts = (typed: DocumentRecord, ...names: string[]): DocumentRecord =>
  Object.fromEntries(names.map((name) => [name, cleanText(typed[name])]));

/**
 * Unlike texts, this leaves a value as it is: a numeric id stays a number, and 0 or an empty text
 * survives. Undefined turns into null, so the key is present with a value that JSON can carry.
 */
const given = (typed: DocumentRecord, ...names: string[]): DocumentRecord =>
  Object.fromEntries(names.map((name) => [name, typed[name] ?? null]));

const currencyOf = (typed: DocumentRecord): DocumentRecord => ({
  currencyName: normalizeCurrencyCode(typed.currencyName, getBaseCurrencyName()),
});

/**
 * A rate of 0 counts as missing and is derived as the reciprocal of the other. An exchangeRate of
 * 4 alone gives 0.25 and 4; with neither, both are 1. Two typed rates are both kept, even if they
 * don't match. The tests for > 0 prevent a division by zero, and a negative rate is kept but not
 * inverted.
 */
function ratesOf(typed: DocumentRecord): { equivalentRate: number; exchangeRate: number } {
  const equivalent = cleanNumber(typed.equivalentRate);
  const exchange = cleanNumber(typed.exchangeRate);
  return {
    equivalentRate: equivalent || (exchange > 0 ? 1 / exchange : 1),
    exchangeRate: exchange || (equivalent > 0 ? 1 / equivalent : 1),
  };
}

/**
 * Sales and returns use the same field names as purchases, so the other party is cleaned under
 * supplier. A party typed under another name reaches the record only through the payload beneath.
 */
const invoice: Shape = (typed, invoiceNumber) => ({
  invoiceNumber,
  ...texts(typed, 'supplier'),
  ...given(typed, 'partyAccountId'),
  ...currencyOf(typed),
  ...ratesOf(typed),
  paymentType: cleanText(typed.paymentType) || 'نقدي',
  invoiceDate: getDocumentDateValue(typed.invoiceDate),
  ...texts(typed, 'warehouseName', 'notes'),
  ...given(typed, 'warehouseId'),
  rows: copyRowsWithIds(typed.rows),
});

/**
 * The voucher type is chosen by a function given first, so an opening entry is 'opening' whatever
 * was typed. The rates stay texts here, and neither is derived from the other: an exchangeRate of
 * '4' alone leaves equivalentRate at '1.00000'.
 */
const entry =
  (voucherType: (typed: DocumentRecord) => string): Shape =>
  (typed, entryNumber) => ({
    entryNumber,
    voucherType: voucherType(typed),
    entryDate: getDocumentDateValue(typed.entryDate),
    ...currencyOf(typed),
    equivalentRate: cleanText(typed.equivalentRate) || '1.00000',
    exchangeRate: cleanText(typed.exchangeRate) || '1.00000',
    ...texts(typed, 'description', 'cashAccountName'),
    ...given(typed, 'cashAccountId'),
    rows: copyRowsWithIds(typed.rows),
  });

/** Older windows send one product and one material alone. */
function itemsOf(typed: DocumentRecord, list: string, single: string): DocumentRecord {
  const listed = copyRowsWithIds(typed[list]);
  // The single item counts only when the list gives no rows, and only if it is an object. Anything
  // else leaves the list empty.
  const items = listed.length ? listed : copyRowsWithIds(isRecord(typed[single]) ? [typed[single]] : []);
  // Both forms go back, so a reader of either finds the item. The single one is a shallow copy of
  // the first row; with no rows, spreading undefined gives an empty object.
  return { [list]: items, [single]: { ...items[0] } };
}

/**
 * The Record type makes the compiler ask for a shape for each DocumentKind, so a new kind can't be
 * added without one. Invoices and entries take the given number as it is, while cards prefer a
 * typed number and use the given one for a blank.
 */
const shapes: Record<DocumentKind, Shape> = {
  'purchase-invoice': invoice,
  'sales-invoice': invoice,
  'return-purchase-invoice': invoice,
  'return-sales-invoice': invoice,
  'transfer-operation': (typed, operationNumber) => ({
    operationNumber,
    ...texts(typed, 'fromWarehouseName', 'toWarehouseName', 'notes'),
    ...given(typed, 'fromWarehouseId', 'toWarehouseId'),
    operationDate: getDocumentDateValue(typed.operationDate),
    ...currencyOf(typed),
    ...ratesOf(typed),
    rows: copyRowsWithIds(typed.rows),
  }),
  'beginning-inventory': (typed, entryNumber) => ({
    entryNumber,
    ...texts(typed, 'warehouseName', 'notes'),
    ...given(typed, 'warehouseId'),
    entryDate: getDocumentDateValue(typed.entryDate),
    currencyName: cleanText(typed.currencyName) || cleanText(session.activeDatabase?.currencyName) || 'USD',
    exchangeRate: ratesOf(typed).exchangeRate,
    rows: copyRowsWithIds(typed.rows),
  }),
  'manufacturing-operation': (typed, operationNumber) => ({
    operationNumber,
    operationDate: getDocumentDateValue(typed.operationDate),
    ...texts(typed, 'warehouseName', 'notes'),
    ...given(typed, 'warehouseId'),
    ...itemsOf(typed, 'consumedItems', 'consumedItem'),
    ...itemsOf(typed, 'producedItems', 'producedItem'),
    extraCosts: copyRowsWithIds(typed.extraCosts),
  }),
  'manufacturing-bom': (typed, number) => ({ bomNumber: cleanText(typed.bomNumber) || number }),
  'manufacturing-order': (typed, number) => ({ orderNumber: cleanText(typed.orderNumber) || number }),
  'journal-entry': entry((typed) => normalizeJournalVoucherType(typed.voucherType)),
  'opening-entry': entry(() => 'opening'),
  'account-card': (typed, number) => ({
    accountNumber: cleanText(typed.accountNumber) || number,
    ...texts(typed, 'accountName', 'parentAccountName', 'finalAccountName', 'partyType', 'notes'),
    ...currencyOf(typed),
    requireCostCenter: isSetFlag(typed.requireCostCenter),
    defaultCostCenterId: typed.defaultCostCenterId ?? '',
  }),
  'party-card': (typed) => ({
    accountId: typed.accountId ?? typed.id,
    ...texts(typed, 'phone', 'address', 'taxNumber', 'currencyName', 'notes'),
  }),
  'warehouse-card': (typed, number) => ({
    warehouseNumber: cleanText(typed.warehouseNumber) || number,
    ...texts(typed, 'warehouseName', 'keeperName', 'phone', 'address', 'notes'),
    isActive: typed.isActive !== false,
  }),
  'material-card': (typed, number) => ({
    materialNumber: cleanText(typed.materialNumber) || number,
    ...texts(
      typed,
      'materialName',
      'groupName',
      'unitName',
      'unit2Name',
      'unit2Factor',
      'unit3Name',
      'unit3Factor',
    ),
    defaultUnit: cleanText(typed.defaultUnit) || '1',
  }),
  'material-group': (typed, number) => ({
    groupNumber: cleanText(typed.groupNumber) || number,
    ...texts(typed, 'groupName', 'parentGroupName'),
  }),
  // The name serves as the number of a currency, just as the date does for a bulletin and the key
  // for a setting: the given number fills it in only when it is blank.
  currency: (typed, number) => ({
    currencyName: cleanText(typed.currencyName) || number,
    ...texts(typed, 'latinName', 'symbol', 'partsName', 'latinPartsName'),
    partsPrecision: cleanText(typed.partsPrecision) || '100',
    rate: cleanText(typed.rate) || '1.00000',
    isBase: isSetFlag(typed.isBase),
  }),
  'currency-bulletin': (typed, number) => ({
    rateDate: cleanText(typed.rateDate) || number,
    rows: copyRowsWithIds(typed.rows),
    savedCount: Array.isArray(typed.rows) ? typed.rows.length : 0,
  }),
  'company-setting': (typed, number) => ({
    settingKey: cleanText(typed.settingKey) || number,
    ...given(typed, 'settingValue'),
  }),
};

/** Whatever else was typed stays in it: a window that opens the copy and saves it again must not lose a discount. */
export function createOfflineDocumentRecord(
  kind: string,
  payload: DocumentRecord,
  id: unknown,
  number: string,
): DocumentRecord {
  if (!isDocumentKind(kind)) throw new Error('Unsupported offline document');
  // The order of the spreads decides who wins: cleaned fields over typed ones, then id and
  // syncState over both. The shape receives the id too, because a party card without an accountId
  // falls back to it. Typed invoiceNumber '' with the number 'SI-9' gives 'SI-9', while
  // adjustmentRows pass through untouched.
  return { ...payload, ...shapes[kind]({ ...payload, id }, number), id, syncState: 'pending' };
}
