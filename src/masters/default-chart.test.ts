import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { DEFAULT_ACCOUNT_CARDS, ensureDefaultAccountCards } from './default-chart.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
});
afterAll(() => company.close());

const completeChart = () =>
  withCompanyClient(company.databaseName, (client) => ensureDefaultAccountCards(client, 'EUR'));

test('a new company has the default accounts in their order, with somebody to sell to and to buy from', async () => {
  const rows = await company.query('SELECT account_number, party_type FROM account_cards ORDER BY id');
  expect(rows.map((row) => row.account_number)).toEqual(
    DEFAULT_ACCOUNT_CARDS.map((card) => card.accountNumber),
  );
  expect(rows.filter(({ party_type }) => party_type)).toEqual([
    { account_number: '121001', party_type: 'customer' },
    { account_number: '221001', party_type: 'supplier' },
  ]);
});

test('what the books need comes back, what was deleted besides or changed stays so', async () => {
  await company.query("DELETE FROM account_cards WHERE account_number IN ('132', '501')");
  await company.query("UPDATE account_cards SET final_account_name = '' WHERE account_number = '131'");
  await company.query("UPDATE account_cards SET account_name = N'صندوق المعرض' WHERE account_number = '131'");
  await completeChart();
  const read = (number: string) =>
    company.query(
      `SELECT account_name, parent_account_name, final_account_name, currency_name
       FROM account_cards WHERE account_number = $1`,
      [number],
    );
  expect(await read('501')).toEqual([]);
  expect(await read('132')).toEqual([
    {
      account_name: 'البنك',
      parent_account_name: 'الأموال الجاهزة',
      final_account_name: 'الميزانية',
      currency_name: 'EUR',
    },
  ]);
  expect(await read('131')).toEqual([
    {
      account_name: 'صندوق المعرض',
      parent_account_name: 'الأموال الجاهزة',
      final_account_name: 'الميزانية',
      currency_name: 'USD',
    },
  ]);
});

test('desktops that find the same gap at once add one account', async () => {
  await company.query("DELETE FROM account_cards WHERE account_number IN ('509', '609')");
  await Promise.all([completeChart(), completeChart(), completeChart()]);
  const rows = await company.query("SELECT id FROM account_cards WHERE account_number IN ('509', '609')");
  expect(rows).toHaveLength(2);
});

test('a refused transaction takes the added accounts back', async () => {
  await company.query("DELETE FROM account_cards WHERE account_number = '609'");
  const refused = withCompanyTransaction(company.databaseName, async (client) => {
    await ensureDefaultAccountCards(client);
    throw new Error('refused');
  });
  await expect(refused).rejects.toThrow('refused');
  expect(await company.query("SELECT id FROM account_cards WHERE account_number = '609'")).toEqual([]);
});
