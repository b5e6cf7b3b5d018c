/** What may be stored as an order, whether it was typed here or sent back by a window. */
import type { OrderContent, OrderInboxLine } from '../../contract/order-inbox.ts';
import { isOrderPhoto, orderTotal, readOrderNumber } from '../../shared/documents/orders.ts';
import { cutText, isRecord, round } from '../../shared/values.ts';

const isAmount = (value: number): boolean => Number.isFinite(value) && value >= 0;

export function normalizeOrder(order: OrderContent) {
  const customerName = cutText(order.customerName, 200);
  const currency = cutText(order.currency, 30);
  if (!customerName) throw new Error('اسم العميل مطلوب');
  if (!currency) throw new Error('العملة مطلوبة');
  const given: unknown = order.lines;
  if (!Array.isArray(given) || !given.length) throw new Error('أضف صنفًا واحدًا على الأقل');
  const lines = given.map(normalizeLine);

  const discount = readOrderNumber(order.discount);
  const allowance = readOrderNumber(order.allowance);
  const subtotal = orderTotal({ lines });
  if (![subtotal, discount, allowance].every(isAmount) || discount > subtotal) {
    throw new Error('تحقق من خصم الطلب وإضافاته');
  }
  const photoDataUrl = order.photoDataUrl || null;
  if (photoDataUrl !== null && !isOrderPhoto(photoDataUrl)) throw new Error('صورة الطلب غير صالحة');
  return {
    customerGuid: cutText(order.customerGuid, 160) || null,
    customerName,
    currency,
    requestedDate: cutText(order.requestedDate, 20),
    notes: cutText(order.notes, 2000),
    photoDataUrl,
    discount,
    allowance,
    lines,
    total: orderTotal({ lines, discount, allowance }),
  };
}

function normalizeLine(given: unknown): OrderInboxLine {
  const line = isRecord(given) ? given : {};
  const itemName = cutText(line.itemName, 200);
  const unit = cutText(line.unit, 80);
  if (!itemName || !unit) throw new Error('الصنف والوحدة مطلوبان لكل سطر');
  const [quantity, unitPrice, discount, allowance] = [
    line.quantity,
    line.unitPrice,
    line.discount,
    line.allowance,
  ].map(readOrderNumber) as [number, number, number, number];
  const isRight = [quantity, unitPrice, discount, allowance].every(isAmount) && quantity > 0;
  if (!isRight || discount > round(quantity * unitPrice)) {
    throw new Error('تحقق من الكميات والأسعار والخصومات');
  }
  return {
    itemGuid: cutText(line.itemGuid, 160) || null,
    itemName,
    unit,
    quantity,
    unitPrice,
    discount,
    allowance,
  };
}
