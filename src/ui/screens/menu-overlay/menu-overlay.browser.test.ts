import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { DocumentPattern } from '../../../shared/documents/document-patterns.ts';

const size = { width: 364, height: 394 };
const menu = { hasActiveCompany: true, customInvoicePatterns: [], markedRow: [] };

test('a menu is reported when it stands, and closes after a choice', async () => {
  const { page, lastArgument, timesAsked, emit } = await openPage('menu-overlay', {}, size);
  await emit('onMenuOverlayShow', { ...menu, menu: 'حسابات', requestId: 3 });
  await expect.poll(() => lastArgument('menuOverlayReadyToShow')).toBe(3);
  expect(await findAccessibilityFaults(page)).toEqual([]);

  // The pointer reaches the submenu over the gap between the lists.
  await page.getByRole('menuitem', { name: 'الحسابات الختامية' }).hover();
  const inert = await page.getByRole('menuitem', { name: 'التشغيل' }).boundingBox();
  await page.mouse.move(inert!.x + inert!.width / 2, inert!.y + 5, { steps: 40 });
  await page.mouse.click(inert!.x + inert!.width / 2, inert!.y + 5);
  await expect.poll(() => timesAsked('closeMenuOverlay')).toBe(1);
});

test('the row that the keyboard has reached is always in view', async () => {
  const { page, emit } = await openPage('menu-overlay', {}, size);
  const customInvoicePatterns = Array.from(
    { length: 20 },
    (_, index) => ({ id: `${index}`, documentType: 'sales', nameAr: `نمط ${index}` }) as DocumentPattern,
  );
  await emit('onMenuOverlayShow', {
    ...menu,
    menu: 'فاتورة',
    requestId: 1,
    customInvoicePatterns,
    markedRow: [26],
  });
  const last = await page.getByRole('menuitem', { name: 'نمط 19' }).boundingBox();
  expect(last!.y + last!.height).toBeLessThan(size.height);
  await emit('onMenuOverlayShow', { ...menu, menu: 'حسابات', requestId: 2, markedRow: [6, 1] });
  expect(await page.getByRole('menuitem', { name: 'نشرة أسعار العملات' }).isVisible()).toBe(true);
});
