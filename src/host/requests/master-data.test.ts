import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { registerDocumentServices } from '../../data/saving/document-services.ts';
import { services } from '../services.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { answerRequest } from './index.ts';

let company: TestCompany;
let host: TestDesktop;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  host = startTestDesktop();
  registerDocumentServices(services);
});
afterAll(async () => {
  host.main.close();
  await company.close();
});
beforeEach(() => void (host.questions.length = 0));

type Answer = Record<string, unknown>;
const ask = (name: string, argument?: unknown) => answerRequest(host.main, name, argument) as Promise<Answer>;

const sent = { queued: false, offline: false };

test('cards travel in their envelopes', async () => {
  const account = { accountNumber: '121002', accountName: 'زبون' };
  const saved = await ask('saveAccountCard', { id: '', ...account });
  expect(saved).toMatchObject({ ok: true, ...sent, account: { ...account, revision: 1 } });
  const { id } = saved.account as { id: number };

  expect(await ask('savePartyCardDetails', { accountId: id, phone: '011' })).toMatchObject({
    ok: true,
    ...sent,
    party: { id, accountId: id, phone: '011' },
  });
  expect(await ask('getPartyCardDetails', id)).toMatchObject({ ok: true, party: { phone: '011' } });
  expect(await ask('deletePartyCardDetails', id)).toMatchObject({ ok: true, party: { id, ...account } });
  expect(await ask('deleteAccountCard', id)).toMatchObject({
    ok: true,
    ...sent,
    account: { accountNumber: '121002' },
  });
  expect(await ask('listAccountCards')).toMatchObject({ ok: true, count: 40, loading: false });
  expect(await ask('listCostCenters')).toMatchObject({ ok: true, count: 0, costCenters: [] });
  expect(await ask('listCurrencies')).toMatchObject({
    ok: true,
    currencies: [{ currencyName: 'USD', isBase: true }],
  });
});

test('each cash account has its own place', async () => {
  for (const name of ['CashAccount', 'PaymentVoucherCashAccount', 'ReceiptVoucherCashAccount']) {
    const cashAccount = { accountId: null, accountNumber: '', accountName: name, currencyName: '' };
    expect(await ask(`save${name}`, { accountName: name })).toEqual({ ok: true, ...sent, cashAccount });
  }
  for (const name of ['CashAccount', 'PaymentVoucherCashAccount', 'ReceiptVoucherCashAccount']) {
    expect(await ask(`get${name}`)).toMatchObject({ ok: true, cashAccount: { accountName: name } });
  }
});

test('the host itself says why a warehouse stays', async () => {
  const { warehouse } = await ask('saveWarehouseCard', { warehouseNumber: '1', warehouseName: 'الرئيسي' });
  const { id } = warehouse as { id: number };
  await company.query(
    `INSERT INTO transfer_operations (operation_number, operation_date, from_warehouse_name, to_warehouse_name)
     VALUES ('1', '2026-01-01', N'الرئيسي', '')`,
  );
  const message = 'المستودع مستخدم في عمليات المناقلة، لذلك لا يمكن حذفه.';
  expect(await ask('deleteWarehouseCard', id)).toEqual({ ok: false, error: message, nativeAlertShown: true });
  expect(await ask('deleteWarehouseCard', 99)).toMatchObject({ error: 'Warehouse was not found' });
  expect(host.questions).toMatchObject([
    { kind: 'error', title: 'تعذر حذف المستودع', message, buttons: ['موافق'], owner: host.main },
    { message: 'Warehouse was not found' },
  ]);

  await company.query('DELETE FROM transfer_operations');
  expect(await ask('deleteWarehouseCard', id)).toMatchObject({
    ok: true,
    warehouse: { warehouseNumber: '1' },
  });
  expect(host.questions).toHaveLength(2);
});

test('what another program keeps of a material holds it back without naming a table', async () => {
  const card = { materialNumber: '7', materialName: 'سكر', groupName: 'عام', unitName: 'كغ' };
  const saved = await ask('saveMaterialCard', card);
  const { id } = saved.material as { id: number };
  await company.query(`CREATE TABLE shelf_labels (material_id BIGINT REFERENCES materials(id));
INSERT INTO shelf_labels VALUES (${id})`);
  expect(await ask('deleteMaterialCard', id)).toMatchObject({
    ok: false,
    error: 'ما زالت سجلات أخرى تستخدم هذا السجل، لذلك لا يمكن حذفه.',
  });
});
