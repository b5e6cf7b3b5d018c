/** What keeps an invoice from being saved, and where the cursor goes. */

import type { MaterialCard } from '../../../contract/records.ts';
import {
  isTypedRatePairReciprocal,
  missingHistoricalRateError,
} from '../../../shared/currencies/currency-rates.ts';
import {
  calculateInvoiceDocument,
  DISCOUNT_ABOVE_GOODS,
  GIVEN_AWAY,
  isDiscountAboveGoods,
  isGivenAway,
  validateInvoicePolicyDocument,
} from '../../../shared/documents/invoice-calculation.ts';
import { isCashPayment, NOBODY_OWES } from '../../../shared/documents/posting-rules.ts';
import { cleanNumber, parseRate } from '../../../shared/numbers.ts';
import type { DocumentProblem } from '../../kits/document/use-document.ts';
import { findMaterialOfLine } from '../../kits/stock-lines/line-materials.ts';
import { findMaterialFault } from '../../kits/stock-lines/use-materials.ts';
import { hasProperty } from '../../kits/stock-lines/stock-line.ts';
import {
  accountLinesToSend,
  isBegun,
  isComplete,
  isHalfFilled,
  isLeftOut,
  moneyOf,
  type GridLine,
  type InvoiceState,
} from './invoice-form.ts';

/** What the form itself doesn't know. */
export interface InvoiceFacts {
  materials: readonly MaterialCard[];
  /** Cash invoices need its account. */
  isCashAccountKnown: boolean;
  isPartyRenewed: boolean;
}

const inAccounts = (message: string, rowId: number, columnId: string): DocumentProblem => ({
  message,
  grid: 'accountLines',
  cell: { rowId, columnId },
});

const inLine = (message: string, line: Pick<GridLine, 'id'>, columnId: string): DocumentProblem => ({
  message,
  grid: 'lines',
  cell: { rowId: line.id, columnId },
});

function checkLines(
  form: InvoiceState,
  { materials }: Pick<InvoiceFacts, 'materials'>,
): DocumentProblem | undefined {
  const begun = form.lines.filter((line) => isBegun(line) && !isLeftOut(line));
  const unknown = begun.find(
    (line) =>
      line.item.trim() !== '' &&
      line.unit.trim() === '' &&
      (cleanNumber(line.quantity) > 0 || cleanNumber(line.price) > 0) &&
      !findMaterialOfLine(materials, line),
  );
  if (unknown) return inLine('اختر المادة من دليل المواد حتى يتم تعبئة الوحدة', unknown, 'item');
  const open = begun.find((line) => !isComplete(line));
  if (open) {
    const missing =
      open.item.trim() === '' ? 'item' : cleanNumber(open.quantity) > 0 ? 'unitPrice' : 'quantity';
    return inLine('أكمل السطر: المادة والكمية والسعر مطلوبة', open, missing);
  }
  if (begun.length === 0) {
    return inLine('أدخل مادة واحدة على الأقل مع الكمية والسعر', form.lines[0]!, 'item');
  }
  const fault = materials.length > 0 ? findMaterialFault(begun, materials) : undefined;
  return fault && inLine(fault.message, fault.line, fault.columnId);
}

/** What the host would refuse, and where it is mended. */
function checkRules(form: InvoiceState, { isPartyRenewed }: InvoiceFacts): DocumentProblem | undefined {
  const calculation = calculateInvoiceDocument({
    rows: form.lines,
    adjustmentRows: accountLinesToSend(form.accountLines),
    patternSnapshot: form.pattern,
    ...moneyOf(form),
    today: form.sourceInvoiceId ? '' : form.invoiceDate, // what has expired goes back, too
  });
  const header = { ...form, customerRenewalValid: isPartyRenewed };
  const [broken] = validateInvoicePolicyDocument(calculation, header);
  if (broken?.field === 'expiryDate') {
    const line = calculation.rows.find(({ expired }) => expired)!;
    return inLine(broken.message, line, broken.field);
  }
  if (broken) return broken;
  const given = form.sourceInvoiceId ? undefined : calculation.rows.find(isGivenAway);
  if (given) return inLine(GIVEN_AWAY, given, 'discountValue');
  const isOwed = !isCashPayment(form.paymentType) && calculation.policy.journalMode === 'automatic';
  if (hasProperty(form.pattern, 'hideCustomerAccount') && isOwed && !form.sourceInvoiceId) {
    return { message: NOBODY_OWES };
  }
  const discount = accountLinesToSend(form.accountLines).find(
    (line) => cleanNumber(line.discount) > 0 || cleanNumber(line.discountPercent) > 0,
  );
  return isDiscountAboveGoods(calculation)
    ? inAccounts(DISCOUNT_ABOVE_GOODS, discount?.id ?? 1, 'discount')
    : undefined;
}

function checkAccountLines(form: InvoiceState): DocumentProblem | undefined {
  const half = form.accountLines.find(isHalfFilled);
  if (half) {
    return inAccounts('أكمل سطر الحساب: الحساب ومبلغ الحسم أو الإضافة مطلوبان', half.id, 'account');
  }
  const above = form.accountLines.find(
    (line) => cleanNumber(line.discountPercent) > 100 || cleanNumber(line.additionPercent) > 100,
  );
  return above && inAccounts('نسبة الحسم أو الإضافة لا يمكن أن تتجاوز 100%', above.id, 'discountPercent');
}

/** In the order in which faults are told. */
export function checkInvoice(form: InvoiceState, facts: InvoiceFacts): DocumentProblem | undefined {
  const { pattern } = form;
  if (!pattern) return { message: 'لا يمكن حفظ الفاتورة بدون نمط صالح يطابق نوعها' };
  if (!hasProperty(pattern, 'hideCustomerAccount') && form.supplier.trim() === '') {
    return { message: 'اختر الزبون/المورد قبل حفظ الفاتورة', field: 'supplier' };
  }
  if (form.currencyName === '') return { message: 'اختر عملة الفاتورة' };
  if (!facts.isCashAccountKnown) return { message: 'اختر حساب النقدية أولاً', field: 'cashAccount' };
  if (!hasProperty(pattern, 'noWarehouseTransfer') && form.warehouseName.trim() === '') {
    return { message: 'اختر المستودع من بطاقة مستودع', field: 'warehouseName' };
  }
  const inLines = checkLines(form, facts);
  if (inLines) return inLines;
  if (form.equivalentRate.trim() === '' && form.exchangeRate.trim() === '') {
    const { message } = missingHistoricalRateError(form.currencyName, form.invoiceDate);
    return { message, field: 'exchangeRate' };
  }
  if (!isTypedRatePairReciprocal(parseRate(form.equivalentRate), parseRate(form.exchangeRate))) {
    return {
      message: 'سعر التعادل وسعر المكافئ يجب أن يكون كل منهما مقلوب الآخر',
      field: 'equivalentRate',
    };
  }
  return checkAccountLines(form) ?? checkRules(form, facts);
}
