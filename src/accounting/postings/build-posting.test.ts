import { describe, expect, test } from 'vitest';
import { calculateInvoiceDocument } from '../../shared/documents/invoice-calculation.ts';
import {
  assertVoucherCashMovement,
  buildInvoicePosting,
  getSeparateAdditions,
  type StoredInvoiceAccountLine,
} from './build-posting.ts';
import { INVOICE_PROPERTY_IDS, type InvoicePropertyId } from '../../shared/documents/invoice-properties.ts';
import {
  createAccountDirectory,
  DOCUMENTS,
  hasAutomaticPosting,
  resolveCashAccount,
  standAloneAccount,
  totals,
  type InvoiceSourceType,
} from '../../shared/documents/posting-rules.ts';
import { createRandom } from '../../shared/testing/random.ts';

const account = (id: number, number: string, name: string) => standAloneAccount(number, name, id);
const cashAccount = account(131, '131', 'الصندوق');
const accounts = createAccountDirectory([
  cashAccount,
  account(31, '31', 'المشتريات'),
  account(41, '41', 'المبيعات'),
  account(419, '419', 'مبيعات فرع'),
  account(411, '41-01', 'مبيعات فرع'),
  account(33, '33', 'مصاريف شراء'),
  account(34, '34', 'حسم مكتسب'),
  account(70, '221001', 'المورد'),
  account(80, '121001', 'الزبون'),
]);

const kind = (sourceType: InvoiceSourceType) =>
  DOCUMENTS.find((definition) => definition.sourceType === sourceType)!;
const accountLine = (
  accountId: number,
  amounts: Partial<StoredInvoiceAccountLine>,
): StoredInvoiceAccountLine => ({
  accountId,
  accountLabel: '',
  counterAccountId: null,
  counterAccountLabel: '',
  discountAmount: 0,
  discountPercent: 0,
  additionAmount: 0,
  additionPercent: 0,
  statement: '',
  ...amounts,
});

function post(
  sourceType: InvoiceSourceType,
  invoice: Partial<Parameters<typeof buildInvoicePosting>[0]['invoice']> & { total: number },
  accountLines: StoredInvoiceAccountLine[] = [],
  rateToBase = 1,
) {
  return buildInvoicePosting({
    definition: kind(sourceType),
    invoice: {
      id: 7,
      sourceNumber: 'SI-7',
      documentDate: '2026-05-14',
      paymentType: 'آجل',
      subtotal: invoice.total,
      grossSubtotal: invoice.total,
      ...{ taxTotal: 0, discountTotal: 0, chargeTotal: 0 },
      patternSnapshot: null,
      notes: '',
      partyAccountId: sourceType.endsWith('sales_invoice') ? 80 : 70,
      partyName: '',
      ...invoice,
    },
    accountLines,
    currencyLock: {
      documentType: sourceType,
      documentId: 7,
      documentDate: '2026-05-14',
      currencyName: 'EUR',
      baseCurrencyName: 'USD',
      rateToBase,
      foreignTotal: invoice.total,
      baseTotal: invoice.total * rateToBase,
    },
    accounts,
    cashAccount,
  });
}

/** Account number, debit and credit in base currency, party. */
const entry = (posting: ReturnType<typeof post>) =>
  posting.rows.map((row) => [row.accountNumber, row.baseDebit, row.baseCredit, row.partyAccountId]);

describe('the entry of an invoice', () => {
  const cases: { name: string; posting: () => ReturnType<typeof post>; rows: unknown[][] }[] = [
    {
      name: 'a credit sale, at its locked rate',
      posting: () => post('sales_invoice', { total: 100 }, [], 1.2),
      rows: [
        ['41', 0, 100 * 1.2, null],
        ['121001', 100 * 1.2, 0, 80],
      ],
    },
    {
      name: 'a cash purchase names no party',
      posting: () => post('purchase_invoice', { total: 50, paymentType: 'نقدي' }),
      rows: [
        ['31', 50, 0, null],
        ['131', 0, 50, null],
      ],
    },
    {
      name: 'percentages that came to something else when it was saved',
      posting: () =>
        post(
          'purchase_invoice',
          { subtotal: 40, total: 40 - 4.5 + 2.5, discountTotal: 4.5, chargeTotal: 2.5 },
          [accountLine(34, { discountPercent: 10 }), accountLine(33, { additionPercent: 5 })],
        ),
      rows: [
        ['31', 40, 0, null],
        ['221001', 0, 40 - 4.5 + 2.5, 70],
        ['34', 0, 4.5, null],
        ['33', 2.5, 0, null],
      ],
    },
    {
      name: 'the same in an older invoice, which has its total alone',
      posting: () =>
        post('purchase_invoice', { subtotal: 33.33, total: 33.33 - 3.3 }, [
          accountLine(34, { discountPercent: 10 }),
        ]),
      rows: [
        ['31', 33.33, 0, null],
        ['221001', 0, 30.03, 70],
        ['34', 0, 3.3, null],
      ],
    },
    {
      name: 'a discount and an addition on accounts of their own',
      posting: () =>
        post(
          'purchase_invoice',
          { subtotal: 100, total: 100 - 10 + 5 },
          [accountLine(34, { discountPercent: 10 }), accountLine(33, { additionAmount: 5 })],
          2,
        ),
      rows: [
        ['31', 200, 0, null],
        ['221001', 0, 190, 70],
        ['34', 0, 20, null],
        ['33', 10, 0, null],
      ],
    },
    {
      name: 'an addition that somebody else bears',
      posting: () =>
        post('purchase_invoice', { subtotal: 100, total: 105 }, [
          accountLine(33, { additionAmount: 5, counterAccountId: 131 }),
        ]),
      rows: [
        ['31', 100, 0, null],
        ['221001', 0, 105 - 5, 70],
        ['33', 5, 0, null],
        ['131', 0, 5, 131],
      ],
    },
    {
      name: 'an inclusive tax comes out of the sales amount',
      posting: () =>
        post('sales_invoice', {
          total: 120,
          taxTotal: 20,
          patternSnapshot: { invoiceProperties: ['useTtc'] },
        }),
      rows: [
        ['41', 0, 120 - 20, null],
        ['121001', 120, 0, 80],
        ['231', 0, 20, null],
      ],
    },
    {
      name: 'an inclusive tax larger than the goods, since the freight bears tax too',
      posting: () =>
        post(
          'purchase_invoice',
          {
            subtotal: 10,
            total: 10 + 100,
            taxTotal: 14.35, // 110 - 110 / 1.15
            patternSnapshot: { invoiceProperties: ['useTtc'] },
          },
          [accountLine(33, { additionAmount: 100 })],
        ),
      rows: [
        ['31', 0, 4.35, null],
        ['221001', 0, 110, 70],
        ['33', 100, 0, null],
        ['125', 14.35, 0, null],
      ],
    },
    {
      name: 'what was rounded off the total belongs to the goods',
      posting: () => post('sales_invoice', { subtotal: 10.1045, total: 10.1 + 0.51, taxTotal: 0.51 }),
      rows: [
        ['41', 0, 10.1, null],
        ['121001', 10.61, 0, 80],
        ['231', 0, 0.51, null],
      ],
    },
    {
      name: 'pounds of which 89,500 make a dollar',
      posting: () => post('sales_invoice', { total: 322_200_000 }, [], 1 / 89500),
      rows: [
        ['41', 0, 3600, null],
        ['121001', 3600, 0, 80],
      ],
    },
    {
      name: 'the accounts of the pattern win',
      posting: () =>
        post('sales_invoice', {
          total: 10,
          paymentType: '',
          patternSnapshot: { accountIds: { main: '419' }, accounts: { cash: '33 - مصاريف' } },
        }),
      rows: [
        ['419', 0, 10, null],
        ['33', 10, 0, null],
      ],
    },
    {
      name: 'the account of a pattern is known by its whole number',
      posting: () =>
        post('sales_invoice', {
          total: 10,
          patternSnapshot: { accounts: { main: '41-01 - مبيعات الساحل' } },
        }),
      rows: [
        ['41-01', 0, 10, null],
        ['121001', 10, 0, 80],
      ],
    },
  ];
  test.each(cases)('$name', ({ posting, rows }) => {
    expect(entry(posting())).toEqual(rows);
  });

  test('a total that its parts miss by more than rounding is refused', () => {
    expect(() => post('sales_invoice', { subtotal: 10.1, total: 10.11 })).toThrow('is not balanced');
  });

  test('additions above the total are refused', () => {
    const lines = [accountLine(33, { additionAmount: 20, counterAccountId: 131 })];
    expect(() => post('sales_invoice', { total: 10 }, lines)).toThrow('additions exceeding');
  });

  test('both sides are equal for every invoice that the calculation makes, at any rate', () => {
    const random = createRandom(2);
    const ignored: InvoicePropertyId[] = ['showPriceOffer'];
    for (let run = 0; run < 500; run += 1) {
      const patternSnapshot = {
        invoiceProperties: INVOICE_PROPERTY_IDS.filter((id) => !ignored.includes(id) && random.chance(0.3)),
        taxRate: random.pick([5, 11, 17.5]),
      };
      const adjustments = random.list(random.whole(0, 4), () => ({
        discountPercent: random.pick([0, random.between(0, 12)]),
        additionPercent: random.between(0, 9),
        addition: random.pick([0, 0, 5000]),
      }));
      const calculation = calculateInvoiceDocument({
        rows: random.list(random.whole(1, 6), () => ({
          item: 'سكر',
          quantity: random.between(0.1, 50),
          price: random.between(0.1, 900),
          discountPercent: random.pick([0, 3.5]),
        })),
        adjustmentRows: adjustments,
        patternSnapshot,
        decimals: 2,
        today: '2026-05-14',
      });
      const posting = post(
        random.pick(DOCUMENTS).sourceType,
        {
          subtotal: calculation.subtotal,
          grossSubtotal: calculation.rows.reduce((total, row) => total + row.gross, 0),
          total: calculation.total,
          taxTotal: calculation.taxTotal,
          patternSnapshot,
        },
        adjustments.map((row) =>
          accountLine(33, {
            discountPercent: row.discountPercent,
            additionPercent: row.additionPercent,
            additionAmount: row.addition,
          }),
        ),
        random.pick([1, 1 / 47.8, 3.672, 1.0837]),
      );
      const { debit, credit } = totals(posting.rows);
      expect(debit).toBe(credit);
      expect(posting.rows.every((row) => row.baseDebit >= 0 && row.baseCredit >= 0)).toBe(true);
    }
  });
});

test("the company's cash account is found by id, by number, else by the usual number", () => {
  const find = (setting: unknown) => resolveCashAccount(accounts, setting).accountNumber;
  expect([find({ accountId: 33 }), find('{"code":"34"}'), find(null)]).toEqual(['33', '34', '131']);
  const withoutCards = createAccountDirectory([account(5, '', 'بلا رقم')]);
  expect(resolveCashAccount(withoutCards, {})).toMatchObject({ id: null, accountNumber: '131' });
});

test.each([
  ['', '', true],
  ['automatic', 'posted', true],
  ['automatic', 'draft', false],
  ['manual', 'posted', false],
])('an invoice with the mode "%s" and the status "%s"', (journalMode, documentStatus, isPosted) => {
  expect(hasAutomaticPosting({ journalMode, documentStatus })).toBe(isPosted);
});

test('a party owes nothing of what another account bears', () => {
  const totals = { total: 100 + 20 + 5, taxTotal: 0, discountTotal: 0, chargeTotal: 20 + 5 };
  const invoice = { subtotal: 100, grossSubtotal: 200, ...totals };
  const patternSnapshot = { invoiceProperties: ['additionDoesNotAffectItems'] };
  const lines = [
    accountLine(33, { additionPercent: 10, counterAccountId: 131 }),
    accountLine(33, { additionAmount: 5 }),
  ];
  const separate = getSeparateAdditions({ ...invoice, patternSnapshot }, lines);
  expect(separate).toBe(200 * 0.1);
  const party = post('sales_invoice', { ...invoice, patternSnapshot }, lines).rows[1];
  expect(party?.baseDebit).toBe(invoice.total - separate);
});

test.each([
  [
    'receipt',
    10,
    [
      { accountId: 10, debit: 100 },
      { accountId: 20, credit: 100 },
    ],
    true,
  ],
  [
    'receipt',
    10,
    [
      { accountId: 30, debit: 100 },
      { accountId: 20, credit: 100 },
    ],
    false,
  ],
  [
    'receipt',
    10,
    [
      { accountId: 10, debit: 60 },
      { accountId: 30, debit: 40 },
      { accountId: 20, credit: 100 },
    ],
    false,
  ],
  [
    'payment',
    10,
    [
      { accountId: 20, debit: 75 },
      { accountId: 10, credit: 75 },
    ],
    true,
  ],
  [
    'payment',
    '',
    [
      { accountId: 20, debit: 75 },
      { accountId: 10, credit: 75 },
    ],
    false,
  ],
  ['daily', '', [], true],
])('a %s over account %s moves the whole amount there', (type, cashId, rows, accepted) => {
  const check = () => assertVoucherCashMovement(type, rows, cashId);
  if (accepted) expect(check()).toBe(true);
  else expect(check).toThrow('يجب أن يكون كامل مبلغ');
});
