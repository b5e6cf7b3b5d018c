/** Does a company file hold what the program relies on? Reads the catalogue only. */
import type { SqlServerClient } from '../data/server/client.ts';
import { MANAGED_VIEWS } from './managed-views.ts';

const invoice = 'id invoice_number invoice_date currency_name total';
const invoiceLine = 'id invoice_id line_no quantity line_total';
const entry = 'id entry_number entry_date currency_name';
const entryLine = 'id entry_id line_no counter_account_name counter_account_id debit credit';

// prettier-ignore
const expectedColumns = {
  company_profile: 'id descriptive_name database_name',
  app_users: 'id username password_hash recovery_salt recovery_hash is_admin',
  app_settings: 'setting_key setting_value',
  account_cards: 'id account_number account_name currency_name',
  party_details: 'account_id currency_name',
  warehouses: 'id warehouse_number warehouse_name is_active',
  materials: 'id material_number material_name default_unit',
  material_groups: 'id group_number group_name',
  currencies: 'id currency_name rate is_base',
  currency_rate_bulletins: 'id currency_id rate_date equivalent_rate exchange_rate',
  purchase_invoices: invoice,
  purchase_invoice_lines: invoiceLine,
  sales_invoices: invoice,
  sales_invoice_lines: invoiceLine,
  return_purchase_invoices: invoice,
  return_purchase_invoice_lines: invoiceLine,
  return_sales_invoices: invoice,
  return_sales_invoice_lines: invoiceLine,
  transfer_operations: 'id operation_number operation_date',
  transfer_operation_lines: 'id operation_id line_no quantity',
  beginning_inventory_entries: 'id entry_number entry_date',
  beginning_inventory_lines: 'id entry_id line_no quantity',
  manufacturing_operations: 'id operation_number operation_date',
  manufacturing_operation_materials: 'id operation_id line_no quantity',
  manufacturing_operation_extra_costs: 'id operation_id line_no amount',
  manufacturing_boms: 'id bom_number bom_name version',
  manufacturing_bom_lines: 'id bom_id line_no planned_quantity',
  manufacturing_bom_outputs: 'id bom_id line_no output_quantity',
  manufacturing_bom_extra_costs: 'id bom_id line_no amount',
  manufacturing_orders: 'id order_number status',
  journal_entries: entry,
  journal_entry_lines: entryLine,
  opening_entries: entry,
  opening_entry_lines: entryLine,
  accounting_currency_rates: 'id currency_name base_currency_name rate_date rate_to_base',
  accounting_document_currency_locks: 'id document_type document_id rate_to_base',
  accounting_auto_postings: 'id source_type source_id posting_date',
  accounting_auto_posting_lines: 'id posting_id line_no base_debit base_credit',
  accounting_invoice_settlements: 'id invoice_type invoice_id allocation_date',
  accounting_invoice_balances: 'invoice_type invoice_id remaining_base status',
  inventory_cost_movements: 'id movement_key posting_date quantity_delta value_delta_base',
  inventory_cost_balances: 'warehouse_key material_key quantity inventory_value_base',
  morvane_sync_mutations: 'operation_id document_type document_key revision',
  morvane_change_log: 'change_id document_type document_id revision',
};

export type ExpectedSchema = Readonly<Record<string, readonly string[]>>;

/** Tables that need a primary key, with the columns that they must have. */
export const SQLSERVER_EXPECTED_SCHEMA: ExpectedSchema = Object.fromEntries(
  Object.entries(expectedColumns).map(([table, columns]) => [table, columns.split(' ')]),
);

export interface MissingColumn {
  table: string;
  column: string;
}

export interface SqlServerStructureAudit {
  healthy: boolean;
  expectedTableCount: number;
  foundTableCount: number;
  indexCount: number;
  managedViewCount: number;
  missingTables: string[];
  missingColumns: MissingColumn[];
  missingPrimaryKeys: string[];
  missingViews: string[];
  issues: string[];
}

export const summarizeSchemaIssues = (
  missingTables: readonly string[],
  missingColumns: readonly MissingColumn[],
  missingPrimaryKeys: readonly string[],
  missingViews: readonly string[],
): string[] => [
  ...missingTables.map((table) => `جدول مفقود: ${table}`),
  ...missingColumns.map(({ table, column }) => `حقل مفقود: ${table}.${column}`),
  ...missingPrimaryKeys.map((table) => `مفتاح أساسي مفقود: ${table}`),
  ...missingViews.map((name) => `جدول افتراضي مفقود: ${name}`),
];

export async function auditSqlServerClient(
  client: Pick<SqlServerClient, 'query'> | null | undefined,
): Promise<SqlServerStructureAudit> {
  if (typeof client?.query !== 'function') throw new Error('SQL Server connection is unavailable');
  const columns = await client.query<{ table_name: string; column_name: string }>(
    "SELECT table_name AS table_name, column_name AS column_name FROM information_schema.columns WHERE table_schema = 'dbo'",
  );
  const keys = await client.query<{ table_name: string }>(
    `SELECT table_name AS table_name FROM information_schema.table_constraints
     WHERE table_schema = 'dbo' AND constraint_type = 'PRIMARY KEY'`,
  );
  const views = await client.query<{ table_name: string }>(
    "SELECT table_name AS table_name FROM information_schema.views WHERE table_schema = 'dbo'",
  );
  const indexes = await client.query<{ count: number }>(
    `SELECT COUNT(*) AS count FROM sys.indexes AS i INNER JOIN sys.tables AS t ON t.object_id = i.object_id
     WHERE i.index_id > 0 AND t.is_ms_shipped = 0`,
  );

  const columnsOf = new Map<string, Set<string>>();
  for (const { table_name: table, column_name: column } of columns.rows) {
    columnsOf.set(table, (columnsOf.get(table) ?? new Set()).add(column));
  }
  const keyed = new Set(keys.rows.map((row) => row.table_name));
  const viewNames = new Set(views.rows.map((row) => row.table_name));

  const expected = Object.entries(SQLSERVER_EXPECTED_SCHEMA);
  const found = expected.filter(([table]) => columnsOf.has(table));
  const missingTables = expected.map(([table]) => table).filter((table) => !columnsOf.has(table));
  const missingColumns = found.flatMap(([table, names]) =>
    names.filter((column) => !columnsOf.get(table)?.has(column)).map((column) => ({ table, column })),
  );
  const missingPrimaryKeys = found.map(([table]) => table).filter((table) => !keyed.has(table));
  const missingViews = MANAGED_VIEWS.map(({ name }) => name).filter((name) => !viewNames.has(name));
  const issues = summarizeSchemaIssues(missingTables, missingColumns, missingPrimaryKeys, missingViews);
  return {
    healthy: !issues.length,
    expectedTableCount: expected.length,
    foundTableCount: found.length,
    indexCount: Number(indexes.rows[0]?.count ?? 0),
    managedViewCount: MANAGED_VIEWS.length - missingViews.length,
    missingTables,
    missingColumns,
    missingPrimaryKeys,
    missingViews,
    issues,
  };
}

export async function assertSqlServerClientStructure(
  client: Pick<SqlServerClient, 'query'>,
): Promise<SqlServerStructureAudit> {
  const audit = await auditSqlServerClient(client);
  if (!audit.healthy) throw new Error(`تعذر إنشاء بنية قاعدة الشركة كاملة: ${audit.issues.join('، ')}`);
  return audit;
}
