import { expect, test } from 'vitest';
import type { OrderContent, OrderInboxLine } from '../../contract/order-inbox.ts';
import { normalizeOrder } from './order-form.ts';

const tea = { itemName: 'شاي', unit: 'قطعة', quantity: 2, unitPrice: 30, discount: 3, allowance: 1 };
const order = (more: object = {}): OrderContent => ({
  customerName: 'سامر',
  currency: 'USD',
  lines: [tea],
  ...more,
});
const withLine = (more: Partial<OrderInboxLine>) => order({ lines: [{ ...tea, ...more }] });
const photo = 'data:image/PNG;base64,aGVsbG8=';

test.each([
  [
    'an order is counted',
    order({ discount: 5, allowance: '2' }),
    { total: 2 * 30 - 3 + 1 - 5 + 2, notes: '', customerGuid: null, photoDataUrl: null },
  ],
  ['a comma is a decimal mark', withLine({ quantity: '2,5' }), { total: 2.5 * 30 - 3 + 1 }],
  ['Arabic digits', withLine({ unitPrice: '١٬٢٠٠٫٥' }), { total: 2 * 1200.5 - 3 + 1 }],
  ['a whole line given away', withLine({ quantity: 3, unitPrice: 0.1, discount: 0.3 }), { total: 1 }],
  ['a long name is cut', order({ customerName: 'س'.repeat(250) }), { customerName: 'س'.repeat(200) }],
  ['a photo stays as it is', order({ photoDataUrl: photo }), { photoDataUrl: photo }],
])('%s', (_name, given, expected) => {
  expect(normalizeOrder(given)).toMatchObject(expected);
});

test.each([
  [order({ customerName: ' ', currency: '' }), 'اسم العميل مطلوب'],
  [order({ currency: '' }), 'العملة مطلوبة'],
  [order({ lines: [] }), 'أضف صنفًا واحدًا على الأقل'],
  [order({ lines: 'شاي' }), 'أضف صنفًا واحدًا على الأقل'],
  [order({ lines: [null] }), 'الصنف والوحدة مطلوبان لكل سطر'],
  [withLine({ unit: '' }), 'الصنف والوحدة مطلوبان لكل سطر'],
  [withLine({ quantity: '' }), 'تحقق من الكميات والأسعار والخصومات'],
  [withLine({ unitPrice: '1,234.5' }), 'تحقق من الكميات والأسعار والخصومات'],
  [withLine({ discount: 70 }), 'تحقق من الكميات والأسعار والخصومات'],
  [withLine({ allowance: -1 }), 'تحقق من الكميات والأسعار والخصومات'],
  [order({ discount: 59 }), 'تحقق من خصم الطلب وإضافاته'],
  [order({ allowance: 'كثير' }), 'تحقق من خصم الطلب وإضافاته'],
  [order({ photoDataUrl: 'data:image/svg+xml;base64,aGVsbG8=' }), 'صورة الطلب غير صالحة'],
  [order({ photoDataUrl: `${photo}"><script>` }), 'صورة الطلب غير صالحة'],
  [order({ photoDataUrl: photo.padEnd(1_400_001, 'A') }), 'صورة الطلب غير صالحة'],
])('%#: refused', (given, message) => {
  expect(() => normalizeOrder(given)).toThrow(message);
});
