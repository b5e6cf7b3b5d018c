import { expect, test } from 'vitest';
import {
  createCustomDocumentPattern,
  defaultDocumentPatternsSettings,
  withDocumentType,
} from './document-patterns.ts';
import {
  findDocumentPattern,
  listCustomDocumentPatterns,
  migrateDocumentPatternsSettings,
  readBoundedPatterns,
} from './pattern-settings.ts';
import {
  resolveVoucherLayout,
  snapshotInvoicePattern,
  snapshotVoucherPattern,
  type VoucherKind,
} from './pattern-snapshots.ts';

test.each([null, {}, { version: 7, patterns: 'all' }, { patterns: [{ id: 'custom-1', documentType: 'x' }] }])(
  'settings without a pattern that can be read (%o) are those of the program',
  (stored) => {
    expect(migrateDocumentPatternsSettings(stored)).toEqual(defaultDocumentPatternsSettings());
  },
);

const invoiceProperties = ['cashInvoice', 'showAddress', 'useVat'];
const oldSales = { id: 'sales', documentType: 'sales', defaultPaymentType: 'نقدي', invoiceProperties };
const accounts = { main: '131 - الصندوق', discount: '34', addition: '', cash: '131 - الصندوق' };
const oldVouchers = ['journal', 'opening'].map((id) => ({ id, documentType: id, accounts }));
const hidden = ['hideCostCenter', 'hideSalesAgents'];

test.each([
  { version: 2, payment: '', properties: ['useVat', ...hidden], emptied: ['journal', 'opening'] },
  {
    version: 3,
    payment: 'نقدي',
    properties: ['cashInvoice', 'useVat', ...hidden],
    emptied: ['journal', 'opening'],
  },
  { version: 5, payment: 'نقدي', properties: invoiceProperties, emptied: ['journal', 'opening'] },
  { version: 6, payment: 'نقدي', properties: invoiceProperties, emptied: ['opening'] },
  { version: 7, payment: 'نقدي', properties: invoiceProperties, emptied: [] },
])('settings of version $version are brought up to date', ({ version, payment, properties, emptied }) => {
  const { patterns } = migrateDocumentPatternsSettings({ version, patterns: [oldSales, ...oldVouchers] });
  const find = (id: string) => patterns.find((pattern) => pattern.id === id)!;
  expect(find('sales')).toMatchObject({ defaultPaymentType: payment, invoiceProperties: properties });
  for (const id of ['journal', 'opening']) {
    const isEmptied = emptied.includes(id);
    expect(find(id).accounts).toEqual(isEmptied ? { ...accounts, main: '', cash: '' } : accounts);
  }
});

test('the type of a system pattern is its own, whatever older releases have let people choose', () => {
  const patterns = [{ id: 'purchase', documentType: 'sales' }];
  const typeAt = (version?: number) =>
    migrateDocumentPatternsSettings({ version, patterns }).patterns[0]!.documentType;
  expect([1, undefined, 2].map(typeAt)).toEqual(['purchase', 'purchase', 'purchase']);
});

test('new patterns of sales and their returns count in the profit, and stored ones stay as they are', () => {
  const profit = ['affectsProfit', 'discountsAffectProfit', 'additionsAffectProfit'];
  const profitOf = (pattern: { invoiceProperties: readonly string[] }) =>
    pattern.invoiceProperties.filter((property) => profit.includes(property));
  const counting = defaultDocumentPatternsSettings().patterns.filter(
    (pattern) => profitOf(pattern).length > 0,
  );
  expect(counting.map(({ id }) => id)).toEqual(['sales', 'sales-return']);
  expect(counting.map(profitOf)).toEqual([profit, profit]);

  const purchase = createCustomDocumentPattern('purchase', 'custom-1');
  const sale = { ...purchase, ...withDocumentType(purchase, 'sales') };
  expect([sale, { ...sale, ...withDocumentType(sale, 'purchase') }].map(profitOf)).toEqual([profit, []]);

  const stored = [
    { id: 'sales', documentType: 'sales' },
    { id: 'custom-2', documentType: 'sales' },
  ];
  const { patterns } = migrateDocumentPatternsSettings({ version: 7, patterns: stored });
  const isStored = ({ id }: { id: string }) => stored.some((pattern) => pattern.id === id);
  expect(patterns.filter(isStored).map(profitOf)).toEqual([[], []]);
});

test('what the company has emptied stays empty', () => {
  const emptied = { id: 'purchase', documentType: 'purchase', accounts: { main: '' } };
  const [purchase] = migrateDocumentPatternsSettings({ version: 7, patterns: [emptied] }).patterns;
  expect(purchase!.accounts.main).toBe('');
});

const retail = { ...createCustomDocumentPattern('sales', 'custom-1'), nameAr: 'مفرق' };
const settings = {
  version: 7,
  patterns: [
    retail,
    { ...retail, id: 'custom-2', nameAr: ' ' },
    { ...retail, id: 'custom-3', isActive: false },
    { ...createCustomDocumentPattern('receipt', 'custom-4'), nameEn: 'Cheques' },
  ],
};

test('menus offer the active patterns of the company that have a name', () => {
  const ids = (group?: 'vouchers') => listCustomDocumentPatterns(settings, group).map(({ id }) => id);
  expect([ids(), ids('vouchers')]).toEqual([['custom-1', 'custom-4'], ['custom-4']]);
});

test.each([
  ['sales', 'custom-1', 'custom-1'],
  ['sales', '', 'sales'],
  ['purchase', 'custom-1', undefined],
  ['sales', 'custom-3', undefined],
  ['sales', 'custom-9', undefined],
] as const)('a document of type %s with the pattern "%s" has %s', (type, id, found) => {
  expect(findDocumentPattern(settings, type, id)?.id).toBe(found);
});

test.each([
  { name: 'a tax rate above the whole', stored: { taxRate: 150 }, kept: { taxRate: 100 } },
  { name: 'a tax rate below nothing', stored: { taxRate: -3 }, kept: { taxRate: 0 } },
  { name: 'a comma, which parts thousands', stored: { taxRate: '1,5' }, kept: { taxRate: 15 } },
  { name: 'a long name', stored: { nameAr: ` ${'ن'.repeat(200)}` }, kept: { nameAr: 'ن'.repeat(120) } },
  { name: 'a missing id', stored: { id: ' ' }, kept: { id: 'custom-1' } },
  {
    name: 'repeated and empty fields',
    stored: { visibleFields: [' item', 'item', ''] },
    kept: { visibleFields: ['item'] },
  },
  {
    name: 'properties under their old name',
    stored: { invoiceProperties: undefined, behaviors: ['useVat'] },
    kept: { invoiceProperties: ['useVat'] },
  },
])('the host stores $name in bounds', ({ stored, kept }) => {
  expect(readBoundedPatterns({ patterns: [{ ...retail, ...stored }] })[0]).toMatchObject(kept);
});

test('a copy of a pattern keeps what it had', () => {
  const pattern = createCustomDocumentPattern('journal', 'custom-5');
  pattern.visibleFields = ['debit', 'account', 'debit'];
  pattern.taxRate = Number.NaN;
  const copies = [snapshotInvoicePattern(pattern), snapshotVoucherPattern(pattern)];
  pattern.visibleFields.push('credit');
  pattern.accounts.main = '131';
  expect(copies).toMatchObject([
    { version: 1, taxRate: 0, visibleFields: ['debit', 'account', 'debit'], accounts: { main: '' } },
    { revision: 1, visibleFields: ['debit', 'account'], accounts: { main: '', cash: '' } },
  ]);
  expect(JSON.parse(JSON.stringify(copies))).toEqual(copies);
});

test.each<[VoucherKind, { visibleFields?: string[]; properties?: string[] }, string]>([
  ['journal', {}, 'account debit credit description'],
  ['journal', { visibleFields: ['credit'] }, 'account debit credit description'],
  ['journal', { properties: ['requireCostCenter'] }, 'account costCenter debit credit description'],
  ['receipt', { visibleFields: ['debit'] }, 'account credit description'],
  [
    'payment',
    { visibleFields: ['counterAccount'], properties: ['distributedAccounts'] },
    'account debit description',
  ],
  [
    'daily',
    {
      visibleFields: ['lineDate', 'counterAccount', 'item', 'debit'],
      properties: ['distributedAccounts'],
    },
    'account debit credit description counterAccount lineDate',
  ],
])('a %s with the pattern %o has its columns', (kind, { visibleFields = [], properties = [] }, fields) => {
  const layout = resolveVoucherLayout({ visibleFields, invoiceProperties: properties }, kind);
  expect(layout.fields.join(' ')).toBe(fields);
  expect(layout.postingStatus).toBe('draft');
});

test('a voucher is posted when its pattern posts to the accounts', () => {
  const { postingStatus } = resolveVoucherLayout(createCustomDocumentPattern('receipt'), 'receipt');
  expect(postingStatus).toBe('posted');
});
