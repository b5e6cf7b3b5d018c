/** The whole program at the end of a year: through the wizard into the new company file, and on with the work there. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { invoiceForm, line } from '../src/documents/testing/invoices.ts';
import { newCompany } from './desktop.ts';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
beforeEach(async () => {
  program = await startProgram();
});
afterEach(() => program.close());

const answerDialog = (button: string) =>
  program.surface.getByRole('alertdialog').getByRole('button', { name: button, exact: true }).click();

test('a year ends in the wizard, and the next one begins with what it has left', async () => {
  const creating = program.ask('createCompany', newCompany());
  await answerDialog('فهمت');
  const { company } = (await creating) as { company: { database: string } };
  await program.ask('verifyPassword', { database: company, username: 'مدير', password: 'secret-1' });
  await program.ask('saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي', isActive: true });
  await program.ask('saveMaterialCard', {
    materialNumber: 'M1',
    materialName: 'شاي',
    groupName: 'عام',
    unitName: 'قطعة',
    defaultUnit: '1',
  });
  const year = String(new Date().getFullYear());
  const purchase = invoiceForm({
    supplier: 'مورد رقم 1',
    currencyName: 'SYP',
    invoiceDate: `${year}-03-01`,
    rows: [line('شاي', 12, 1500)],
  });
  const saved = await program.ask('savePurchaseInvoice', purchase);
  expect(saved).toMatchObject({ ok: true });

  await program.ask('openBalanceRolloverWindow');
  const wizard = await program.window('balance-rollover');
  const next = wizard.getByRole('button', { name: 'التالي' });
  for (let step = 1; step < 5; step += 1) {
    await wizard.getByText(`الخطوة ${step} من 7`).waitFor();
    await next.click();
  }
  await wizard.getByLabel('حساب صافي الربح والخسارة').click();
  const picker = await program.window('account-picker');
  await picker.waitForFunction(() => document.hasFocus());
  await program.surface.keyboard.type('21101');
  await program.surface.keyboard.press('Enter');
  await wizard.getByText('21101 - رأسمال الشريك 1').waitFor();
  await wizard.waitForFunction(() => document.hasFocus());
  await program.surface.keyboard.press('Enter');
  await wizard.getByText('البيانات جاهزة للتدوير.').waitFor();
  await next.click();
  await wizard.getByRole('button', { name: 'ابدأ التدوير' }).click();
  await answerDialog('بدء التدوير');
  await wizard.getByText('تُحفظ نسخة احتياطية').waitFor();
  await answerDialog('موافق');
  await wizard.getByText('تم تدوير الأرصدة بنجاح').waitFor();

  await vi.waitFor(async () => {
    const open = (await program.ask('getActiveDatabase')) as { database: string };
    expect(open.database).not.toBe(company.database);
  }, 5000);
  await wizard.getByRole('button', { name: 'إغلاق' }).last().click();
  expect(await program.ask('heartbeatActiveSession')).toEqual({ ok: true, offline: false });
  expect(await program.ask('getInventoryCostValuation')).toMatchObject({
    totalInventoryValue: 12 * 1500,
    rows: [{ itemName: 'شاي', warehouseName: 'الرئيسي', quantity: 12 }],
  });
  await program.ask('openOpeningEntryWindow', { entryNumber: `OE-ROLLOVER-${Number(year) + 1}` });
  const entry = await program.window('opening-entry');
  await entry.getByText('18,000.00').first().waitFor();

  const later = await startProgram();
  const signIn = { database: company, username: 'مدير', password: 'secret-1' };
  expect(await later.ask('verifyPassword', signIn)).toMatchObject({ ok: true });
  await later.surface.getByRole('alertdialog', { name: 'أُغلقت السنة المالية' }).waitFor();
  await later.close();
});
