/** What the stock of 5,000 materials is worth, over 500,000 movements. */
import { openTestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { measureAsync } from '../shared/testing/measure.ts';
import { getInventoryValuation } from './valuation.ts';
import { getInventoryValuationByPolicy, type PolicyValuationOptions } from './valuation-by-policy.ts';

/**
 * The helpers give measureAsync a function instead of a running promise, so the reading starts
 * when the measurement calls it.
 */
export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  // One large company serves all four measurements and is opened before the first, so its opening
  // is in none of them.
  const company = await openTestCompany({ large: true });
  const value = (toDate: string) => () =>
    withActiveCompanyClient((client) => getInventoryValuation(client, { toDate }));
  const valueBy = (options: PolicyValuationOptions) => () =>
    withActiveCompanyClient((client) => getInventoryValuationByPolicy(client, options));
  row('Stock value at the end of the books', await measureAsync(value('2026-12-31')), '2 s');
  // On an earlier day, a balance that moved later can't be read ready: its last movement up to
  // that day has to be looked up.
  row('… on an earlier day', await measureAsync(value('2025-12-31')), '5 s');
  for (const inventoryPricingPolicy of ['last-purchase-net', 'fifo']) {
    const options = { inventoryPricingPolicy, toDate: '2026-12-31' };
    row(`… under the policy ${inventoryPricingPolicy}`, await measureAsync(valueBy(options)), '5 s');
  }
  await company.close();
}
