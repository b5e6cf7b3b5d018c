import { expect, test } from 'vitest';
import {
  createCustomDocumentPattern,
  noPatternAccounts,
  type DocumentPattern,
  type DocumentPatternType,
} from '../../../shared/documents/document-patterns.ts';
import { accountCard, warehouseCard } from '../../testing.ts';
import {
  findContested,
  mergePatterns,
  togglePatternField,
  togglePatternProperty,
  validatePatternsForSave,
} from './pattern-form.ts';

const pattern = (
  nameAr: string,
  more: Partial<DocumentPattern> = {},
  type: DocumentPatternType = 'sales',
): DocumentPattern => ({ ...createCustomDocumentPattern(type, nameAr), nameAr, ...more });

test.each([
  { on: ['noJournalEntry'], id: 'autoJournalEntry', changes: { invoiceProperties: ['autoJournalEntry'] } },
  { on: ['hideCostCenter'], id: 'requireCostCenter', changes: { invoiceProperties: ['requireCostCenter'] } },
  { on: ['useVat', 'autoJournalEntry'], id: 'autoJournalEntry', changes: { invoiceProperties: ['useVat'] } },
  {
    on: [],
    id: 'cashInvoice',
    changes: { invoiceProperties: ['cashInvoice'], defaultPaymentType: 'نقدي' },
  },
  { on: ['cashInvoice'], id: 'cashInvoice', changes: { invoiceProperties: [], defaultPaymentType: '' } },
])('$id is switched beside $on', ({ on, id, changes }) => {
  expect(togglePatternProperty(pattern('أ', { invoiceProperties: on }), id)).toEqual(changes);
});

test('fields that every document needs stay', () => {
  expect(togglePatternField(pattern('أ'), 'item')).toEqual({});
  expect(togglePatternField(pattern('أ', {}, 'receipt'), 'description')).toEqual({});
  expect(togglePatternField(pattern('أ', { visibleFields: ['unit'] }), 'unit')).toEqual({
    visibleFields: [],
  });
});

const cards = {
  accounts: [
    accountCard(1, '131', 'الصندوق'),
    accountCard(2, '132', 'البنك'),
    accountCard(3, '1310', 'صندوق 131'),
  ],
  warehouses: [warehouseCard(1, 'الرئيسي'), { ...warehouseCard(2, 'القديم'), isActive: false }],
  currencyNames: ['USD'],
};
const accounts = (slots: Partial<DocumentPattern['accounts']>) => ({ ...noPatternAccounts(), ...slots });

test('a pattern is sent with what its group has, and with the cards that its texts mean', () => {
  const typed = pattern(' نقدي ', {
    defaultCurrency: 'usd',
    accounts: accounts({ main: 'nothing', cash: '131', discount: '131' }),
    accountIds: accounts({ cash: '2' }),
    defaultWarehouse: 'رئيسي',
    visibleFields: ['unit', 'debit'],
    invoiceProperties: ['useVat', 'entryPerLine', 'useVat'],
  });
  expect(validatePatternsForSave([typed], cards)).toMatchObject({
    patterns: [
      {
        nameAr: 'نقدي',
        defaultCurrency: 'usd',
        accounts: accounts({ discount: '131 - الصندوق', cash: '132 - البنك' }),
        accountIds: accounts({ discount: '1', cash: '2' }),
        defaultWarehouseId: '1',
        visibleFields: ['unit', 'item', 'quantity', 'unitPrice'],
        invoiceProperties: ['useVat'],
      },
    ],
  });
});

test.each<[string, DocumentPattern[], string]>([
  ['no name', [pattern(' ')], 'اسم النمط مطلوب'],
  ['one name twice', [pattern('Retail'), pattern(' retail ')], 'اسم النمط مكرر: retail'],
  [
    'a currency that is gone',
    [pattern('أ', { defaultCurrency: 'SYP' })],
    'العملة الافتراضية غير موجودة في دليل العملات: SYP',
  ],
  [
    'a text that means two accounts',
    [pattern('أ', { accounts: accounts({ discount: '13' }) })],
    'اختر حساب الحسميات لنمط أ من دليل الحسابات',
  ],
  [
    'a closed warehouse',
    [pattern('أ', { defaultWarehouse: 'القديم' })],
    'اختر المستودع الافتراضي لنمط أ من دليل المستودعات',
  ],
])('not sent: %s', (_, patterns, message) => {
  const last = patterns.at(-1);
  expect(validatePatternsForSave([pattern('سليم'), ...patterns], cards)).toEqual({
    problem: { message, pattern: last },
  });
});

test('a save takes nothing back that others have saved meanwhile', () => {
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((name) => pattern(name)) as [
    DocumentPattern,
    DocumentPattern,
    DocumentPattern,
    DocumentPattern,
  ];
  const mine = [{ ...a, taxRate: 5 }, b, c, pattern('mine')];
  const theirs = [{ ...a, taxRate: 7, nameAr: 'new' }, { ...b, taxRate: 7 }, d, pattern('theirs')];
  const merged = mergePatterns(mine, [a, b, c, d], theirs);
  expect(merged.map(({ id, taxRate }) => `${id} ${taxRate}`)).toEqual(['a 5', 'b 7', 'theirs 0', 'mine 0']);
  expect(merged[0]?.nameAr).toBe('new');
  expect(findContested(mine, [a, b, c, d], theirs)).toBe(mine[0]);
  expect(findContested([{ ...a, nameEn: 'x' }, b], [a, b, c, d], theirs)).toBeUndefined();
});
