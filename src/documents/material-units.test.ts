/** Units of a material are corrected after documents have counted with them. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import type { MaterialCard } from '../contract/records.ts';
import { replaceDocumentService } from '../data/saving/document-services.ts';
import { saveSqlServerDocument } from '../data/saving/save-path.ts';
import { followStockCards } from '../inventory/stock-card-changes.ts';
import { findUnitsToRecount } from '../masters/materials.ts';
import { masterDataServices } from '../masters/services.ts';
import { saveMaterial } from '../masters/testing/cards.ts';
import { readInvoices } from './invoices/read-invoices.ts';
import { line, prepareInvoices, saveInvoiceOf } from './testing/invoices.ts';
import { saveOperation, worked } from './testing/manufacturing.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  followStockCards();
  replaceDocumentService('material-card', masterDataServices['material-card']);
});
afterAll(() => company.close());

test('units that documents use keep counting: none is taken away, and another factor may not empty the past', async () => {
  const units = { unitName: 'كغ', unit2Name: 'شوال', unit2Factor: '25' };
  const { updatedAt: _, ...rice } = await saveMaterial({
    materialNumber: 'M9',
    materialName: 'أرز',
    ...units,
  });
  const buy = (day: string, quantity: number, unit: string) =>
    saveInvoiceOf('purchase-invoice', {
      ...{ supplier: 'شركة الغذاء', invoiceDate: day, properties: ['affectsAverageCost'] },
      rows: [line('أرز', quantity, 2, { unit })],
    });
  await buy('2026-05-01', 2, 'شوال');
  await saveInvoiceOf('sales-invoice', {
    invoiceDate: '2026-05-02',
    rows: [line('أرز', 50, 3, { unit: 'كغ' })],
  });
  await buy('2026-05-03', 100, 'كغ');
  const save = (changes: Partial<MaterialCard>) =>
    saveSqlServerDocument('material-card', { ...rice, ...changes });
  const stock = async () => {
    const [row] = await company.query(
      'SELECT quantity, inventory_value_base AS value FROM inventory_cost_balances WHERE material_id = $1',
      [rice.id],
    );
    return row;
  };
  const before = await stock();
  expect(before).toEqual({ quantity: 100, value: 200 });

  await expect(save({ unit2Name: '', unit2Factor: '' })).rejects.toThrow(
    'الوحدة "شوال" مستخدمة في فواتير الشراء، لذلك لا يمكن حذفها من بطاقة المادة.',
  );
  expect((await findUnitsToRecount({ ...rice, unit2Factor: '20' })).units).toEqual(['شوال']);
  await expect(save({ unit2Factor: '20' })).rejects.toThrow('لأن رصيد أرز في الرئيسي سيصبح سالباً');
  expect(await stock()).toEqual(before);

  // What nobody uses may go, and another name alone counts nothing anew.
  const renamed = { unit2Name: 'كيس', unit3Name: 'طن', unit3Factor: '1000' };
  expect((await findUnitsToRecount({ ...rice, ...renamed })).units).toEqual([]);
  await save(renamed);
  await save({ unit2Name: 'كيس' });
  await save({ unit2Name: 'كيس', unit2Factor: '30' });
  expect(await stock()).toMatchObject({ quantity: 2 * 30 - 50 + 100 });
});

test('a product that was short before holds back no other factor of what it is made of', async () => {
  const { updatedAt: _, ...flour } = await saveMaterial({
    ...{ materialNumber: 'M10', materialName: 'طحين', unitName: 'كغ', unit2Name: 'كيس', unit2Factor: '50' },
  });
  await saveInvoiceOf('purchase-invoice', { rows: [line('طحين', 1, 9, { unit: 'كيس' })] });
  await saveOperation({
    inputWarehouseName: 'الرئيسي',
    consumedItems: [worked('طحين', 10, '', 'كغ')],
    producedItems: [worked('سكر', 5)],
  });
  await saveInvoiceOf('sales-invoice', { invoiceDate: '2026-05-15', rows: [line('سكر', 5, 3)] });
  // As an older program left it, which checked nothing.
  await company.query(`UPDATE manufacturing_operation_materials SET quantity = 4 WHERE line_type = 'output'`);
  await saveSqlServerDocument('material-card', { ...flour, unit2Factor: '40' });
  await expect(saveSqlServerDocument('material-card', { ...flour, unit2Factor: '9' })).rejects.toThrow(
    'لأن رصيد طحين في الرئيسي سيصبح سالباً',
  );
});

test('two units that change their names count the past anew, too', async () => {
  const { updatedAt: _, ...sand } = await saveMaterial({
    ...{ materialNumber: 'M11', materialName: 'رمل', unitName: 'كغ' },
    ...{ unit2Name: 'كيس', unit2Factor: '50', unit3Name: 'طن', unit3Factor: '1000' },
  });
  await saveInvoiceOf('purchase-invoice', { rows: [line('رمل', 1, 9, { unit: 'طن' })] });
  await saveInvoiceOf('sales-invoice', { rows: [line('رمل', 900, 3, { unit: 'كغ' })] });
  await expect(
    saveSqlServerDocument('material-card', { ...sand, unit2Name: 'طن', unit3Name: 'كيس' }),
  ).rejects.toThrow('لأن رصيد رمل في الرئيسي سيصبح سالباً');
});

test.each([
  { name: 'another word for a kilogram', before: 'كغ', after: 'كيلوغرام' },
  { name: 'a unit where there was none', before: '', after: 'قطعة' },
])('a sale is corrected and comes back after its material got $name', async ({ before, after }) => {
  const { updatedAt: _, ...material } = await saveMaterial({
    ...{ materialNumber: `U-${after}`, materialName: `بضاعة ${after}`, unitName: before },
  });
  const rows = [line(material.materialName, 3, 5, { unit: before })];
  await saveInvoiceOf('purchase-invoice', { rows });
  const { id } = await saveInvoiceOf('sales-invoice', { rows });
  await saveSqlServerDocument('material-card', { ...material, unitName: after });
  const { invoices } = await readInvoices(company.databaseName, 'sales-invoice', {
    show: { id: String(id) },
  });
  const sale = invoices.find((invoice) => invoice.id === id)!;
  await saveSqlServerDocument('sales-invoice', sale as never);
  const { rows: sold } = sale;
  await saveInvoiceOf('return-sales-invoice', {
    sourceInvoiceId: id,
    rows: [line(sold[0]!.item, 1, 5, { unit: sold[0]!.unit })],
  });
});
