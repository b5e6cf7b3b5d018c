/** What a new year's file takes over as it is: users, settings, and every card and list of the firm. */
import { quoteSqlServerIdentifier as quote } from '../../data/dialect/text.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { tableName } from '../../schema/engine/statements.ts';
import { isCompanyDatabaseName } from '../../shared/company-files.ts';

/** Parents before those that refer to them. */
// prettier-ignore
export const ROLLOVER_MASTER_TABLES = [
  'company_profile', 'app_users', 'currencies', 'currency_rate_bulletins', 'app_settings', 'branches', 'departments',
  'cost_centers', 'account_cards', 'party_details', 'party_addresses', 'party_contacts', 'party_tax_profiles',
  'party_credit_limits', 'party_bank_accounts', 'warehouses', 'material_groups', 'units', 'unit_conversions', 'tax_codes',
  'tax_rates', 'materials', 'material_units', 'material_barcodes', 'warehouse_locations', 'material_batches',
  'material_serials', 'reorder_rules', 'payment_methods', 'banks', 'bank_accounts', 'cashboxes', 'price_lists',
  'price_list_items', 'projects', 'roles', 'permissions', 'user_roles', 'role_permissions', 'approval_workflows',
  'approval_steps', 'asset_categories', 'asset_locations', 'fixed_assets', 'asset_depreciation_books', 'work_centers',
  'routings', 'routing_operations', 'recurring_journals', 'recurring_journal_lines', 'scheduled_jobs', 'tags',
  'document_types', 'report_definitions', 'saved_reports',
  // Typed on cards as well, and the prices that customers are used to.
  'manufacturing_boms', 'manufacturing_bom_outputs', 'manufacturing_bom_lines', 'manufacturing_bom_extra_costs',
  'material_customer_prices',
] as const;

/** For every name that comes to stand in a statement. */
export function assertRolloverDatabaseName(databaseName: string): string {
  const name = databaseName.trim();
  if (!isCompanyDatabaseName(name)) throw new Error('Invalid rollover database name');
  return name;
}

/**
 * Until the transaction ends nobody changes what the new file takes over. Whoever began to would keep the copy waiting, and
 * himself wait for this transaction: between the two the server sees no connection, so it would end neither.
 */
export const holdRolloverTables = (source: SqlServerClient) =>
  source.query(
    [...ROLLOVER_MASTER_TABLES, 'invoice_price_observations']
      .map((table) => `SELECT TOP (1) 1 AS held FROM ${tableName(table)} WITH (TABLOCK, HOLDLOCK);`)
      .join('\n'),
  );

interface RolloverColumn {
  name: string;
  isIdentity: boolean;
}

type RolloverColumns = ReadonlyMap<string, readonly RolloverColumn[]>;

/** Of every table, in their order; without those that the server fills by itself. */
export async function getRolloverTableColumns(
  client: Pick<SqlServerClient, 'query'>,
): Promise<RolloverColumns> {
  const { rows } = await client.query(`SELECT t.name AS table_name, c.name, c.is_identity
FROM sys.tables AS t
  INNER JOIN sys.columns AS c ON c.object_id = t.object_id
  INNER JOIN sys.types AS y ON y.user_type_id = c.user_type_id
WHERE t.schema_id = 1 AND c.is_computed = 0 AND y.name NOT IN (N'timestamp', N'rowversion')
ORDER BY t.name, c.column_id`);
  const columns = new Map<string, RolloverColumn[]>();
  for (const row of rows) {
    const table = String(row.table_name);
    const found = columns.get(table) ?? [];
    found.push({ name: String(row.name), isIdentity: Boolean(row.is_identity) });
    columns.set(table, found);
  }
  return columns;
}

/** What the tables of a new file begin with makes room for the firm's own. */
async function clearRolloverTargetTables(target: SqlServerClient): Promise<void> {
  for (const table of [...ROLLOVER_MASTER_TABLES].reverse()) {
    await target.query(`DELETE FROM ${tableName(table)}`);
  }
}

/** Rows keep their ids: documents and balances name them. */
async function copyRolloverTable(
  target: SqlServerClient,
  sourceDatabaseName: string,
  table: string,
  columns: readonly RolloverColumn[],
): Promise<number> {
  if (!columns.length) return 0;
  const names = columns.map(({ name }) => quote(name)).join(', ');
  const setIdentityInsert = (state: 'ON' | 'OFF') =>
    target.query(`SET IDENTITY_INSERT ${tableName(table)} ${state}`);
  const hasIdentity = columns.some(({ isIdentity }) => isIdentity);
  if (hasIdentity) await setIdentityInsert('ON');
  try {
    const { rowCount } = await target.query(
      `INSERT INTO ${tableName(table)} (${names}) SELECT ${names} FROM ${quote(sourceDatabaseName)}.${tableName(table)}`,
    );
    return rowCount;
  } finally {
    if (hasIdentity) await setIdentityInsert('OFF').catch(() => undefined);
  }
}

/** The last price of each material, unit and customer: invoices of the new year begin with them. */
const copyLastPrices = (target: SqlServerClient, sourceDatabaseName: string) => {
  const columns = `observation_type, invoice_type, material_id, party_account_id, unit_name, unit_price, currency_name,
  exchange_rate, document_date, pattern_id, observed_at, tax_mode, tax_rate`;
  const seen = `${quote(sourceDatabaseName)}.dbo.invoice_price_observations`;
  // Documents of the new year get the same ids, and these prices don't go with them.
  return target.query(`INSERT INTO dbo.invoice_price_observations (invoice_id, ${columns})
SELECT 0, ${columns} FROM ${seen} WHERE id IN (
  SELECT MAX(id) FROM ${seen} WHERE observation_type IN (N'last_purchase_price', N'customer_price') AND material_id IS NOT NULL
  GROUP BY observation_type, material_id, party_account_id, unit_name
) ORDER BY id`);
};

export interface RolloverFiles {
  source: SqlServerClient;
  target: SqlServerClient;
  sourceDatabaseName: string;
  targetDatabaseName: string;
  targetDescriptiveName: string;
}

/** Answers how many rows each table took over. */
export async function copyRolloverMasterData({
  source,
  target,
  ...names
}: RolloverFiles): Promise<Record<string, number>> {
  const sourceDatabaseName = assertRolloverDatabaseName(names.sourceDatabaseName);
  const [from, to] = [await getRolloverTableColumns(source), await getRolloverTableColumns(target)];
  await clearRolloverTargetTables(target);
  const copied: Record<string, number> = {};
  for (const table of ROLLOVER_MASTER_TABLES) {
    const known = new Set(to.get(table)?.map(({ name }) => name));
    const shared = (from.get(table) ?? []).filter(({ name }) => known.has(name));
    copied[table] = await copyRolloverTable(target, sourceDatabaseName, table, shared);
  }
  await copyLastPrices(target, sourceDatabaseName);
  await target.query(
    'UPDATE dbo.company_profile SET descriptive_name = $1, database_name = $2 WHERE id = 1',
    [names.targetDescriptiveName, names.targetDatabaseName],
  );
  return copied;
}
