import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { OrderInboxRecord } from '../../../contract/order-inbox.ts';

const PHOTO =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const order = (id: number, customerName: string, more: Partial<OrderInboxRecord> = {}): OrderInboxRecord => ({
  id,
  externalOrderId: `m-${id}`,
  sourceName: 'auto-3fa9c81b22d0',
  status: 'pending',
  createdAt: '2026-05-14T08:00:00.000Z',
  updatedAt: `2026-05-14T09:00:00.${String(id).padStart(3, '0')}Z`,
  reviewedAt: null,
  customerName,
  currency: 'USD',
  requestedDate: '2026-05-16',
  notes: 'التسليم من الباب الخلفي قبل التاسعة صباحًا.',
  discount: 0,
  allowance: 0,
  lines: [
    {
      itemName: 'زيت زيتون بكر 1 لتر',
      unit: 'عبوة',
      quantity: 24,
      unitPrice: 6.75,
      discount: 0,
      allowance: 0,
    },
    { itemName: 'زعتر حلبي 500 غ', unit: 'كيس', quantity: 30, unitPrice: 8.9, discount: 0, allowance: 0 },
  ],
  total: 429,
  hasPhoto: true,
  ...more,
});

const samples = () => [
  order(418, 'بقالة قوس الندى', { invoiceId: '1302', invoiceState: 'saved' }),
  order(417, 'شركة الشرق الأوسط للتجارة العامة والتوزيع المحدودة المسؤولية', { total: 1234567890.5 }),
  order(412, 'مقهى الميناء القديم', { sourceName: 'local', hasPhoto: false }),
  order(415, 'متجر بيت الزعتر البري', { status: 'approved', sourceName: 'auto-b07c81b22d0f' }),
  order(414, 'فندق ريح الشمال', { status: 'approved', invoiceState: 'deleted', lastInvoiceId: '77' }),
  order(409, 'مؤسسة نسيم البحر', { status: 'rejected', rejectionReason: 'غير متوفر' }),
];

async function openCenter(orders: OrderInboxRecord[], more: Parameters<typeof openPage>[1] = {}) {
  const review = ({
    id,
    ...change
  }: {
    id: unknown;
    status: OrderInboxRecord['status'];
    rejectionReason?: string;
  }) => {
    Object.assign(
      orders.find((one) => one.id === id)!,
      change,
      { updatedAt: new Date().toISOString() },
    );
    return { ok: true as const, id: Number(id) };
  };
  const opened = await openPage(
    'sales-order-inbox',
    {
      listSalesOrderInbox: () => ({ ok: true, orders }),
      listPurchaseOrderInbox: { ok: true, orders: [] },
      getOrderPhoto: { ok: true, photoDataUrl: PHOTO },
      setSalesOrderInboxStatus: review,
      getSalesOrderConnection: { ok: true, settings: { apiUrl: '', sourceId: '' } },
      ...more,
    },
    { width: 1180, height: 760 },
  );
  await opened.page.getByText('طلب معروض').waitFor();
  return opened;
}

const shot = (page: Page, name: string) =>
  process.env.SHOTS && page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });

test('pictures', async () => {
  const { page } = await openCenter(samples());
  await page.getByRole('row', { name: /418/ }).click();
  await page.getByAltText('صورة مرفقة بالطلب').waitFor();
  await shot(page, 'center');
  if (process.env.SHOTS) {
    await page.setViewportSize({ width: 820, height: 570 });
    await shot(page, 'center-small');
    await page.getByRole('button', { name: 'تعديل' }).click();
    await shot(page, 'edit-small');
    await page.keyboard.press('Escape');
    await page.setViewportSize({ width: 1366, height: 692 });
    await shot(page, 'center-large');
  }
  await page.getByRole('button', { name: 'رفض' }).click();
  await shot(page, 'reject');
  await page.getByRole('button', { name: 'إلغاء', exact: true }).click();
  await page.getByRole('button', { name: 'مراجعة واعتماد' }).click();
  await shot(page, 'approve');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'تعديل' }).click();
  await shot(page, 'edit');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'الاتصال' }).click();
  await shot(page, 'connection');
  await page.getByRole('button', { name: 'طلبات الشراء' }).click();
  await page.getByText('لا توجد طلبات الشراء بعد').waitFor();
  await shot(page, 'empty');
  expect(await findAccessibilityFaults(page)).toEqual([]);
});
