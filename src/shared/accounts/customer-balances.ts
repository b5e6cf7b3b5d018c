/** What every customer stands at in base currency, from the sums of all entries. Customers that never moved are listed too. */
import { normalizeKey } from '../lookup.ts';
import { sortAccounts } from './account-tree.ts';
import { accountMatchKeys, matchesPartyType } from './accounts.ts';
import type { AccountSum } from './summed-balances.ts';
import {
  addToAccountTotals,
  dropCrumbs,
  newAccountBalanceRow,
  type AccountBalanceRow,
  type AccountSource,
} from './trial-balance.ts';

export function computeCustomerBalances(
  accounts: readonly AccountSource[],
  sums: readonly AccountSum[],
): AccountBalanceRow[] {
  const customers = sortAccounts(
    accounts.filter((account) => matchesPartyType(account, 'customer')).map(newAccountBalanceRow),
  );
  const findCustomer = customerFinder(customers);
  for (const sum of sums) addToAccountTotals(findCustomer(sum) ?? null, sum.baseDebit, sum.baseCredit);
  return customers.map(dropCrumbs);
}

/** A line with an account's id belongs to that account alone; the texts of others may hold more than the customer's name. */
function customerFinder(customers: readonly AccountBalanceRow[]) {
  const byId = new Map(customers.map((customer) => [customer.id, customer]));
  const readKeys = () => {
    const keysOf = new Map(customers.map((customer) => [customer, accountMatchKeys(customer)]));
    const byKey = new Map([...keysOf].flatMap(([customer, keys]) => keys.map((key) => [key, customer])));
    return { keysOf, byKey };
  };
  // Few sums have no id, and the texts of 20,000 customers take long.
  let texts: ReturnType<typeof readKeys> | undefined;
  return ({ accountId, account }: AccountSum): AccountBalanceRow | undefined => {
    if (accountId) return byId.get(String(accountId));
    const { keysOf, byKey } = (texts ??= readKeys());
    const label = normalizeKey(account);
    if (label === '') return undefined;
    const labels = [label, label.replace(/\s*-\s*/g, '-')];
    const known = labels.map((text) => byKey.get(text)).find((customer) => customer !== undefined);
    return (
      known ??
      customers.find((customer) =>
        keysOf.get(customer)!.some((key) => labels.some((text) => text.includes(key))),
      )
    );
  };
}
