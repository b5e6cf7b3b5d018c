import { expect, test } from 'vitest';
import { getInvoicePatternCalculation, requireInvoiceParty } from './invoice-rules.ts';
import { serializeInvoiceLineDetails, serializeVoucherLineDetails } from './line-details.ts';
import { prepareManufacturingMaterialLine } from './manufacturing/material-lines.ts';

test('an invoice names its customer or supplier', () => {
  expect(requireInvoiceParty({ supplier: ' سامر ' }, 'الزبون/المورد')).toBe('سامر');
  expect(() => requireInvoiceParty({ supplier: ' ' }, 'الزبون/المورد')).toThrow(
    'اختر الزبون/المورد قبل حفظ الفاتورة',
  );
});

test('an invoice is calculated under its pattern, and refused by it', () => {
  const rows = [{ item: 'شاي', quantity: 2, price: 50 }];
  const vat = { invoiceProperties: ['useVat'], taxRate: 10 };
  expect(getInvoicePatternCalculation({ rows, patternSnapshot: JSON.stringify(vat) }).total).toBe(100 + 10);
  expect(getInvoicePatternCalculation({ rows, ...vat }).total).toBe(100 + 10);
  const strict = { rows, invoiceProperties: ['requireCostCenter'] };
  expect(() => getInvoicePatternCalculation(strict)).toThrow('مركز الكلفة مطلوب حسب نمط الفاتورة');
  expect(getInvoicePatternCalculation({ ...strict, costCenterId: 4 }).total).toBe(100);
});

test('details of lines have all their keys, in one order', () => {
  expect(serializeVoucherLineDetails({ paymentLink: '7', category: null })).toBe(
    '{"category":"","lineDate":"","taxPercent":"","taxValue":"","originalInvoiceDate":"",' +
      '"originalInvoiceNumber":"","documentaryCredit":"","paymentLink":"7"}',
  );
  const details = serializeInvoiceLineDetails({ barcode: '628', giftQuantity: 0 });
  expect(details).toMatch(/^\{"giftQuantity":0,"warehouse":"".*"barcode":"628"\}$/);
  expect(Object.keys(JSON.parse(details) as object)).toHaveLength(26);
});

test('a line of a manufacturing operation is read as it was typed', () => {
  expect(
    prepareManufacturingMaterialLine({ item: ' سكر ', quantity: '1,000', allocationPercent: -5 }),
  ).toEqual({ lineNo: 1, itemName: 'سكر', unitName: '', quantity: 1000, allocationPercent: 0 });
});
