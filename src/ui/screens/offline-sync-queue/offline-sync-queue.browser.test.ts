import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { OfflineSyncQueueRow } from '../../../contract/offline.ts';

const row = (id: string, more: Partial<OfflineSyncQueueRow> = {}): OfflineSyncQueueRow => ({
  ...{ id, databaseName: 'MorDb001', documentType: 'sales-invoice', documentLabel: 'فاتورة مبيعات' },
  ...{ kind: 'save', actionLabel: 'إضافة', status: 'pending', reference: `LOCAL-SI-${id}`, name: '' },
  ...{ amount: 0, currencyName: 'USD' },
  ...{ documentDate: '2026-05-14', createdAt: new Date(2026, 4, 14, 9, 3).toISOString(), updatedAt: '' },
  ...{ lastError: '', canCancel: true, canRetry: true, cancelBlockedReason: '' },
  ...more,
});

const status = (more = {}) => ({
  ...({ state: 'pending', lastError: '', lastSyncedAt: '', readOnly: false, localMode: false } as const),
  ...{ pendingCount: 0, failedCount: 0 },
  ...more,
});

const size = { width: 980, height: 640 };
const shoot = async (page: { screenshot: (options: { path: string }) => Promise<unknown> }, name: string) =>
  process.env.SHOTS && page.screenshot({ path: `${process.env.SHOTS}/queue-${name}.png` });

test('an empty queue says so, and fills when something is queued', async () => {
  let operations: OfflineSyncQueueRow[] = [];
  let readOnly = false;
  const { page, emit } = await openPage(
    'offline-sync-queue',
    { getOfflineSyncOperations: () => ({ ok: true, status: status({ readOnly }), operations }) },
    size,
  );
  await page.getByText('كل الحركات متزامنة').waitFor();
  const retryAll = page.getByRole('button', { name: 'إعادة محاولة الكل' });
  expect(await retryAll.isDisabled()).toBe(true);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await shoot(page, 'none');

  operations = [row('AB12CD', { name: 'شركة الأمل للتجارة العامة', amount: 1250.5 })];
  await emit('onOfflineSyncStatus', status());
  await page.getByRole('row', { name: 'LOCAL-SI-AB12CD' }).waitFor();
  const summary = page.getByRole('group', { name: 'ملخص عمليات المزامنة' });
  expect(await summary.innerText()).toMatch(/1 الكل\s+1 معلقة\s+0 تحتاج مراجعة/);
  expect(await retryAll.isEnabled()).toBe(true);
  await page.getByRole('row', { name: 'شركة الأمل' }).getByText('1,250.50').waitFor();
  await page.getByRole('status').getByText('أدخلها من جديد').waitFor();
  await shoot(page, 'one');

  readOnly = true;
  await emit('onOfflineSyncStatus', status());
  await expect.poll(() => retryAll.isDisabled()).toBe(true);
});

test('one operation is tried again, another taken back: by mouse and by keyboard', async () => {
  let operations = [
    row('1', {
      status: 'syncing',
      canCancel: false,
      cancelBlockedReason: 'لا يمكن إلغاء الحركة أثناء إرسالها.',
    }),
    row('2', {
      ...{ status: 'failed', lastError: 'المادة غير متوفرة في المستودع', actionLabel: 'تعديل' },
      name: 'شركة الشرق الأوسط لاستيراد وتصدير المواد الغذائية والمعدات الصناعية المحدودة المسؤولية',
    }),
    row('3', { status: 'conflict', canRetry: false, documentType: 'currency', documentLabel: 'عملة' }),
    ...Array.from({ length: 60 }, (_, index) =>
      row(`${index + 4}`, { name: `زبون ${index + 4}`, amount: 1_234_567.5 * index }),
    ),
  ];
  const answer = () =>
    ({ ok: true, status: status({ failedCount: 2, pendingCount: 61 }), operations }) as const;
  const { page, requests, lastArgument, emit } = await openPage(
    'offline-sync-queue',
    {
      getOfflineSyncOperations: answer,
      retryOfflineSyncOperation: { ok: false, error: 'connect ECONNREFUSED' },
      cancelOfflineSyncOperation: (id) => {
        operations = operations.filter((operation) => operation.id !== id);
        return answer();
      },
    },
    size,
  );
  const failed = page.getByRole('row', { name: 'شركة الشرق الأوسط' });
  await failed.waitFor();
  await page.keyboard.press('ArrowDown');
  await page.getByRole('status').getByText('المادة غير متوفرة').waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await shoot(page, 'many');

  const item = (name: string) => page.getByRole('menuitem', { name });
  await page.getByRole('row', { name: 'جارٍ الإرسال' }).click({ button: 'right' });
  expect(await item('إلغاء الحركة').getAttribute('title')).toBe('لا يمكن إلغاء الحركة أثناء إرسالها.');
  expect(await item('إلغاء الحركة').isDisabled()).toBe(true);
  await shoot(page, 'menu');
  await item('إعادة المحاولة').click();
  await page.getByText('تعذرت إعادة محاولة المزامنة.').waitFor();
  expect(lastArgument('retryOfflineSyncOperation')).toBe('1');

  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Shift+F10');
  await item('إلغاء الحركة').click();
  await emit('onOfflineSyncStatus', status());
  const question = page.getByRole('alertdialog', { name: 'إلغاء الحركة المعلقة؟' });
  expect(await question.innerText()).toContain('تعديل فاتورة مبيعات رقم LOCAL-SI-2 واستعادة');
  await shoot(page, 'question');
  await question.getByRole('button', { name: 'إلغاء الحركة' }).click();
  await failed.waitFor({ state: 'detached' });
  expect(await question.count()).toBe(0);
  expect(requests.findLast(({ name }) => name === 'cancelOfflineSyncOperation')?.argument).toBe('2');
});
