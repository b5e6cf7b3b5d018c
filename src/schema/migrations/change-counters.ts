/**
 * A counter for each table that the connector program follows: it learns what changed without reading any row. The rest of
 * the tables from which something is derived are counted in the same way, for the program itself.
 */
import { bigint, table, text, type Table } from '../engine/form.ts';
import { dynamicStatement, createTable, sqlLiteral, tableName } from '../engine/statements.ts';

/** Of all migrations the only one that runs again, for tables that were made after it. */
export const CHANGE_COUNTERS = 10;

export const connectorTableVersions = table('morvane_connector_table_versions', {
  table_name: text(128).primaryKey(),
  change_version: bigint().default(0),
});

export const CONNECTOR_WATCHED_TABLES = [
  'account_cards',
  'accounting_auto_posting_lines',
  'accounting_auto_postings',
  'app_settings',
  'beginning_inventory_entries',
  'beginning_inventory_lines',
  'branches',
  'currencies',
  'inventory_cost_balances',
  'inventory_cost_movements',
  'journal_entries',
  'journal_entry_lines',
  'manufacturing_boms',
  'manufacturing_operation_extra_costs',
  'manufacturing_operation_materials',
  'manufacturing_operations',
  'manufacturing_orders',
  'materials',
  'opening_entries',
  'opening_entry_lines',
  'purchase_invoice_lines',
  'purchase_invoices',
  'return_purchase_invoice_lines',
  'return_purchase_invoices',
  'return_sales_invoice_lines',
  'return_sales_invoices',
  'sales_invoice_lines',
  'sales_invoices',
  'transfer_operation_lines',
  'transfer_operations',
  'warehouses',
] as const;

/** Changes of the tables that the connector program doesn't follow. */
export const derivedTableVersions = table('morvane_derived_table_versions', {
  table_name: text(128).primaryKey(),
  change_version: bigint().default(0),
});

/** With the connector's, these are all tables from which something is derived. */
export const DERIVED_WATCHED_TABLES = [
  'accounting_currency_rates',
  'accounting_document_currency_locks',
  'accounting_invoice_balances',
  'accounting_invoice_settlements',
  'currency_rate_bulletins',
  'invoice_account_lines',
  // Nothing is derived from these. Open lists follow what other desktops change in them.
  'cost_centers',
  'material_groups',
  'party_details',
] as const;

function changeTrigger(table: string, { name: versions }: Table, prefix: string): string {
  const counters = tableName(versions);
  const name = sqlLiteral(table);
  const trigger = `${prefix}${table}`;
  return `IF OBJECT_ID(${sqlLiteral(`dbo.${table}`)}, N'U') IS NOT NULL
BEGIN
  IF NOT EXISTS (SELECT 1 FROM ${counters} WHERE table_name = ${name})
    INSERT INTO ${counters} (table_name, change_version) VALUES (${name}, 0);
  IF OBJECT_ID(${sqlLiteral(`dbo.${trigger}`)}, N'TR') IS NULL
    ${dynamicStatement(`CREATE TRIGGER ${tableName(trigger)} ON ${tableName(table)} AFTER INSERT, UPDATE, DELETE AS
BEGIN
  SET NOCOUNT ON;
  IF EXISTS (SELECT 1 FROM inserted) OR EXISTS (SELECT 1 FROM deleted)
    UPDATE ${counters} SET change_version = change_version + 1 WHERE table_name = ${name};
END`)}
END;`;
}

export const changeCountersSql = [
  createTable(connectorTableVersions),
  ...CONNECTOR_WATCHED_TABLES.map((table) =>
    changeTrigger(table, connectorTableVersions, 'morvane_trg_connector_'),
  ),
].join('\n\n');

export const derivedCountersSql = [
  createTable(derivedTableVersions),
  ...DERIVED_WATCHED_TABLES.map((table) =>
    changeTrigger(table, derivedTableVersions, 'morvane_trg_derived_'),
  ),
].join('\n\n');

/** Watched tables that nothing counts yet. */
const uncounted = (tables: readonly string[], { name: versions }: Table, prefix: string): string =>
  `IF OBJECT_ID(${sqlLiteral(`dbo.${versions}`)}, N'U') IS NULL SELECT ${sqlLiteral(versions)} AS name;
ELSE SELECT t.name FROM sys.tables AS t
WHERE t.name IN (${tables.map(sqlLiteral).join(', ')})
  AND (OBJECT_ID(N'dbo.${prefix}' + t.name, N'TR') IS NULL
    OR NOT EXISTS (SELECT 1 FROM ${tableName(versions)} AS c WHERE c.table_name = t.name));`;

export const uncountedTablesSql = uncounted(
  CONNECTOR_WATCHED_TABLES,
  connectorTableVersions,
  'morvane_trg_connector_',
);
export const uncountedDerivedTablesSql = uncounted(
  DERIVED_WATCHED_TABLES,
  derivedTableVersions,
  'morvane_trg_derived_',
);
