/** A new invoice as an order from outside wants it. */

import type { OrderInboxRecord } from '../../../contract/order-inbox.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { isSameCurrency } from '../../../shared/currencies/currency-rates.ts';
import { deliveryDateNote, parseOrderNumber } from '../../../shared/documents/orders.ts';
import { cleanText } from '../../../shared/values.ts';
import type { InvoicePattern } from '../../kits/stock-lines/stock-line.ts';
import { accountLinesWith, blankLine, INVOICE_GRID_ROW_LIMIT, type InvoiceState } from './invoice-form.ts';

/** Nothing for 0. Amounts of orders have their own way to write decimals, which an invoice would misread. */
const amountText = (value: unknown): string => {
  const amount = parseOrderNumber(value);
  return amount > 0 ? String(amount) : '';
};

export function invoiceOfOrder(
  order: OrderInboxRecord,
  pattern: InvoicePattern | null,
  isCustomerSide: boolean,
): Partial<InvoiceState> {
  const lines = Array.from({ length: INVOICE_GRID_ROW_LIMIT }, (_, index) => {
    const line = order.lines[index];
    if (!line) return blankLine(index + 1);
    return {
      ...blankLine(index + 1),
      item: cleanText(line.itemName),
      unit: cleanText(line.unit),
      quantity: String(parseOrderNumber(line.quantity)),
      price: String(parseOrderNumber(line.unitPrice)),
      discountValue: amountText(line.discount),
      additionValue: amountText(line.allowance),
    };
  });
  const requestedDate = cleanText(order.requestedDate);
  const amounts = { discount: amountText(order.discount), addition: amountText(order.allowance) };
  return {
    orderId: String(order.id),
    orderState: order.contentState ?? '',
    supplier: cleanText(order.customerName),
    notes: [requestedDate && deliveryDateNote(requestedDate), cleanText(order.notes)]
      .filter(Boolean)
      .join('\n'),
    lines,
    accountLines: accountLinesWith(amounts, pattern, isCustomerSide),
  };
}

/** Among those of the company. Undefined: the order names none; empty: the company doesn't have it. */
export function currencyOfOrder(
  { currency }: OrderInboxRecord,
  currencyOptions: readonly string[],
): string | undefined {
  const asked = normalizeCurrencyCode(currency, '');
  return asked === '' ? undefined : (currencyOptions.find((name) => isSameCurrency(name, asked)) ?? '');
}
