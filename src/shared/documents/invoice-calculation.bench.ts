/** What windows of documents work out at each key. */
import { measure } from '../testing/measure.ts';
import { computeInvoiceTotals } from './invoice-calculation.ts';

export default function bench(row: (name: string, value: string, budget?: string) => void): void {
  const lines = Array.from({ length: 999 }, (_, index) => ({
    ...{ id: index + 1, item: 'مادة', unit: 'قطعة', quantity: '12.00', price: '3.50' },
    ...{ giftQuantity: '', discountValue: '', discountPercent: '5', additionValue: '', additionPercent: '' },
  }));
  const pattern = { invoiceProperties: ['useVat'], taxRate: 11 };
  const type = (): unknown => computeInvoiceTotals(lines, [], pattern);
  // Who has typed so many lines has pressed many keys.
  for (let key = 0; key < 200; key += 1) type();
  row('Totals of 999 lines', measure(type), '5 ms');
}
