import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { InventoryValuationRow, InvoiceBalanceRow } from '../../../contract/engine-reports.ts';

const server = { ok: true as const, local: false as const, source: 'sqlserver' as const };
const invoice = (invoice_id: string, status: string, change: object = {}) =>
  ({
    ...{ invoice_type: 'sales_invoice', invoice_id, invoice_number: `SI-${invoice_id}`, status },
    ...{ invoice_date: '2026-05-14T00:00', party_name: 'شركة الغذاء المتحدة للتجارة', currency_name: 'SYP' },
    ...{ total_foreign: 1_500_000_000, paid_foreign: 250, remaining_foreign: 1_499_999_750 },
    ...change,
  }) as InvoiceBalanceRow;
const settlements = {
  ...server,
  rows: [
    invoice('1', 'partial'),
    invoice('2', 'unpaid', { invoice_number: '', party_name: null }),
    invoice('3', 'paid', {
      currency_name: 'KWD',
      total_foreign: 0.625,
      paid_foreign: 0.625,
      remaining_foreign: 0,
    }),
    invoice('4', 'مؤجل'),
  ],
  settlements: [],
  summary: {
    ...{ invoiceCount: 4, settlementCount: 2, unpaidCount: 1, partialCount: 1, paidCount: 1 },
    realizedFxBase: -1250.5,
  },
};
const valuation = {
  ...{ ...server, cached: false as const, refreshing: false as const, toDate: null, baseCurrencyName: 'SYP' },
  ...{ totalInventoryValue: 12_500_000, movements: [] },
  rows: [
    {
      ...{
        warehouseKey: '1',
        materialKey: '1',
        itemName: 'زيت زيتون',
        warehouseName: '',
        baseUnitName: 'كغ',
      },
      ...{ quantity: -12.5, averageCostBase: 81_000, inventoryValueBase: -1_012_500, asOfDate: '' },
    } as InventoryValuationRow,
  ],
};
const size = { width: 1120, height: 720 };

test('The settlement of invoices, and the figures that stay when a later read fails', async () => {
  const answers = [settlements, { ...settlements, ok: false as const, error: 'تعذر قراءة تسويات الفواتير' }];
  const { page } = await openPage(
    'accounting-control',
    { listInvoiceSettlements: () => answers.shift()! },
    size,
  );
  await page.getByText('4 سجل').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/control.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);
  expect(await page.getByRole('region', { name: 'تسوية الفواتير', exact: true }).textContent()).toBe(
    'غير مسدد1مسدد جزئياً1مسدد1فرق العملة المحقق-1,250.50',
  );
  expect(await page.getByRole('row').allTextContents()).toEqual([
    'الفاتورةالطرفالتاريخالعملةالإجماليالمسددالمتبقيالحالة',
    'SI-1شركة الغذاء المتحدة للتجارة14/05/2026SYP1,500,000,000.00250.001,499,999,750.00مسدد جزئياً',
    '2-14/05/2026SYP1,500,000,000.00250.001,499,999,750.00غير مسدد',
    'SI-3شركة الغذاء المتحدة للتجارة14/05/2026KWD0.6250.6250.000مسدد',
    'SI-4شركة الغذاء المتحدة للتجارة14/05/2026SYP1,500,000,000.00250.001,499,999,750.00مؤجل',
  ]);
  await page.getByRole('button', { name: 'تحديث' }).click();
  await page.getByRole('status').getByText('تعذر قراءة تسويات الفواتير').waitFor();
  expect(await page.getByRole('row').count()).toBe(5);
});

test('The host switches the open window to another view', async () => {
  const answers = { listInvoiceSettlements: settlements, getInventoryCostValuation: valuation };
  const { page, emit } = await openPage('accounting-control&view=unknown', answers, size);
  await page.getByRole('heading', { name: 'مركز المحاسبة' }).waitFor();
  await emit('onAccountingControlView', 'inventory');
  await page.getByText('1 رصيد').waitFor();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/control-inventory.png` });
  expect(await page.getByRole('row').nth(1).textContent()).toBe('زيت زيتون--12.50 كغ81,000.00-1,012,500.00-');
  await emit('onAccountingControlView', '');
  await page.getByText('4 سجل').waitFor();
});
