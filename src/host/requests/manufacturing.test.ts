import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { prepareInvoices } from '../../documents/testing/invoices.ts';
import { manufacturingHandlers as handlers } from './manufacturing.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
});
afterAll(() => company.close());

test('every window hears of a saved and of a deleted model, and nobody of a refused one', async () => {
  const model = { bomNumber: '1', bomName: 'خلطة', outputItemName: 'شاي', outputQuantity: 1 };
  const refused = { ok: false, error: 'أضف مادة أولية واحدة على الأقل إلى نموذج التصنيع' };
  expect(await handlers.saveManufacturingBom(model, null)).toEqual(refused);
  const form = { ...model, lines: [{ itemName: 'سكر', plannedQuantity: 2 }] };
  const saved = await handlers.saveManufacturingBom(form, null);
  const { id: bomId, updatedAt } = saved.bom!;
  expect(saved).toEqual({
    ok: true,
    bom: {
      id: bomId,
      bomNumber: '1',
      outputCount: 1,
      lineCount: 1,
      extraCostCount: 0,
      revision: 1,
      updatedAt,
    },
    queued: false,
    offline: false,
  });
  await handlers.saveManufacturingBom({ ...form, id: bomId }, null);
  expect(await handlers.listManufacturingBoms(null)).toMatchObject({ ok: true, boms: [{ id: bomId }] });
  await handlers.deleteManufacturingBom(bomId, null);
  const told = company.events.filter(({ name }) => name === 'onManufacturingBomsChanged');
  expect(told.map(({ payload }) => payload)).toEqual(
    ['create', 'update', 'delete'].map((action) => ({ action, bomId })),
  );
});
