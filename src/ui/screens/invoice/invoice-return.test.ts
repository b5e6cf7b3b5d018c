import { expect, test } from 'vitest';
import type { ReturnedOfLine } from '../../../contract/document-lists.ts';
import type { InvoiceRecord } from '../../../contract/invoice-records.ts';
import { systemDocumentPatterns } from '../../../shared/documents/document-patterns.ts';
import { calculateInvoiceDocument } from '../../../shared/documents/invoice-calculation.ts';
import type { InvoicePropertyId } from '../../../shared/documents/invoice-properties.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { round } from '../../../shared/values.ts';
import { followSubtotal } from './invoice-account-lines.ts';
import { isComplete, totalsOf, type InvoiceState } from './invoice-form.ts';
import { withQuantity } from './invoice-lines.ts';
import { returnOf } from './invoice-return.ts';

const [sales, returns] = ['sales', 'salesReturn'].map((type) =>
  systemDocumentPatterns().find(({ documentType }) => documentType === type)!,
);

interface Sale {
  properties: InvoicePropertyId[];
  taxRate?: number;
  adjustments?: object[];
  discountValue?: number;
}

const saleOf = ({ properties, taxRate = 0, adjustments = [], discountValue = 0 }: Sale) =>
  ({
    ...{ id: 5, invoiceNumber: 'SI-0005', supplier: 'بقالة الندى', currencyName: 'SYP', paymentType: 'آجل' },
    ...{ warehouseName: 'الرئيسي', taxRate },
    patternSnapshot: { ...sales, taxRate, invoiceProperties: properties },
    rows: [
      { id: 1, sourceLineId: 11, item: 'شاي', unit: 'كغ', quantity: '3', price: '33.3333', discountValue },
      { id: 2, sourceLineId: 12, item: 'سكر', unit: 'كغ', quantity: '7', price: '1.11' },
    ],
    adjustmentRows: adjustments.map((row, index) => ({ id: index + 1, account: '43 - الحسم', ...row })),
  }) as unknown as InvoiceRecord;

const amountsOf = ({ lines, accountLines, pattern, left }: Partial<InvoiceState>) => {
  const { total, taxTotal, discountTotal } = totalsOf({
    lines: lines!,
    accountLines: accountLines!,
    pattern: pattern!,
    currencyName: 'SYP',
    left,
  });
  return { total, taxTotal, discountTotal };
};

const cases: (Sale & { name: string })[] = [
  { name: 'a general discount', properties: [], adjustments: [{ discount: '10' }] },
  {
    name: 'a percentage off, freight on top, and a discount on a line',
    properties: ['useVat'],
    taxRate: 11,
    adjustments: [{ discountPercent: '7' }, { addition: '5' }],
    discountValue: 1,
  },
  { name: 'the tax inside', properties: ['useTtc'], taxRate: 11, adjustments: [{ discount: '3.33' }] },
];

test.each(cases)('what was sold with $name comes back as it was paid, whole and in parts', (given) => {
  const source = saleOf(given);
  const { rows, adjustmentRows, patternSnapshot, taxRate } = source;
  const sold = calculateInvoiceDocument({
    ...{ rows, adjustmentRows, patternSnapshot, taxRate },
    decimals: 2,
    today: '',
  });
  // Where only returns had a tax, or another one.
  const own = { ...returns!, taxRate: 20, invoiceProperties: ['useVat'] as never };
  const take = (returned: ReturnedOfLine[]) => returnOf(source, returned, own, true, []);
  expect(take([])).toMatchObject({ sourceNumber: 'SI-0005', paymentType: 'آجل' });
  expect(amountsOf(take([])!)).toEqual({
    total: sold.total,
    taxTotal: sold.taxTotal,
    discountTotal: sold.generalDiscount,
  });

  const returned: ReturnedOfLine[] = [];
  const sums = { total: 0, taxTotal: 0, discountTotal: 0 };
  let count = 0;
  for (let rest = take(returned); rest; rest = take(returned)) {
    const lines = rest.lines!.map((line) =>
      line.item ? { ...line, ...withQuantity(line, '1', undefined) } : line,
    );
    const { subtotal } = totalsOf({ lines, accountLines: [], pattern: rest.pattern!, currencyName: 'SYP' });
    const part = amountsOf({
      ...{ lines, accountLines: followSubtotal(rest.accountLines!, subtotal) },
      pattern: rest.pattern!,
      left: {
        total: round(sold.total - sums.total),
        taxTotal: round(sold.taxTotal - sums.taxTotal),
        quantity: 3 + 7 - returned.reduce((sum, { quantity }) => sum + quantity, 0),
        returns: count,
      },
    });
    count += 1;
    for (const key of ['total', 'taxTotal', 'discountTotal'] as const) sums[key] += part[key];
    for (const line of lines.filter(isComplete)) {
      const known = returned.find(({ sourceLineId }) => String(sourceLineId) === line.sourceLineId);
      const before = known ?? { ...{ quantity: 0, giftQuantity: 0, discountValue: 0, additionValue: 0 } };
      const now = {
        sourceLineId: Number(line.sourceLineId),
        giftQuantity: 0,
        additionValue: 0,
        quantity: before.quantity + 1,
        discountValue: before.discountValue + cleanNumber(line.discountValue),
      };
      if (known) Object.assign(known, now);
      else returned.push(now);
    }
  }
  expect(round(sums.discountTotal)).toBe(sold.generalDiscount);
  expect(round(sums.total)).toBe(sold.total);
  expect(round(sums.taxTotal)).toBe(sold.taxTotal);
});
