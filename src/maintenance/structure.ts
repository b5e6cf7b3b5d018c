/** The operations on the structure of a company file and of this desktop's own store: audit, views, update. */
import type { SqlServerPool } from '../data/server/client.ts';
import type { LocalDatabase } from '../local/tables.ts';
import { ensureManagedViews, type ManagedViewsResult } from '../schema/managed-views.ts';
import {
  auditSqlServerClient,
  type ExpectedSchema,
  type MissingColumn,
  type SqlServerStructureAudit,
} from '../schema/structure-audit.ts';
import { currentDatabaseName, withCompanyClient, type FileMaintenanceContext } from './context.ts';

export const SQLITE_EXPECTED_SCHEMA: ExpectedSchema = {
  local_meta: ['key', 'value'],
  local_documents: ['database_name', 'document_type', 'storage_key', 'record_json', 'sync_state'],
  local_sync_operations: ['id', 'database_name', 'document_type', 'status', 'operation_json'],
  local_id_mappings: ['mapping_key', 'mapping_json'],
  local_remote_revisions: ['database_name', 'document_type', 'remote_id', 'revision', 'change_id'],
};

export interface LocalStoreStructureAudit {
  healthy: boolean;
  expectedTableCount: number;
  foundTableCount: number;
  indexCount: number;
  missingTables: string[];
  missingColumns: MissingColumn[];
  issues: string[];
}

export interface FileStructureAudit {
  healthy: boolean;
  issueCount: number;
  issues: string[];
  sqlServer: SqlServerStructureAudit;
  sqlite: LocalStoreStructureAudit;
  completedAt: string;
}

export const auditSqlServerStructure = (
  pool: SqlServerPool | null | undefined,
): Promise<SqlServerStructureAudit> => withCompanyClient(pool, auditSqlServerClient);

export function auditSqliteStructure(store: LocalDatabase | null | undefined): LocalStoreStructureAudit {
  if (typeof store?.prepare !== 'function') throw new Error('Local database is unavailable');
  const names = store
    .prepare(`SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'`)
    .all() as { name: string }[];
  const tables = new Set(names.map(({ name }) => name));
  const expected = Object.entries(SQLITE_EXPECTED_SCHEMA);
  const missingTables = expected.map(([table]) => table).filter((table) => !tables.has(table));
  const missingColumns = expected
    .filter(([table]) => tables.has(table))
    .flatMap(([table, required]) => {
      const columns = store.prepare(`PRAGMA table_info("${table}")`).all() as { name: string }[];
      const present = new Set(columns.map(({ name }) => name));
      return required.filter((column) => !present.has(column)).map((column) => ({ table, column }));
    });
  const indexes = store.prepare(`SELECT COUNT(*) AS count FROM sqlite_master WHERE type = 'index'`).get();
  const issues = [
    ...missingTables.map((table) => `جدول محلي مفقود: ${table}`),
    ...missingColumns.map(({ table, column }) => `حقل محلي مفقود: ${table}.${column}`),
  ];
  return {
    healthy: !issues.length,
    expectedTableCount: expected.length,
    foundTableCount: expected.length - missingTables.length,
    indexCount: (indexes as { count: number }).count,
    missingTables,
    missingColumns,
    issues,
  };
}

export async function auditFileStructure({
  companyPool,
  localDatabase,
}: Pick<FileMaintenanceContext, 'companyPool' | 'localDatabase'>): Promise<FileStructureAudit> {
  const sqlServer = await auditSqlServerStructure(companyPool);
  const sqlite = auditSqliteStructure(localDatabase);
  const issues = [...sqlServer.issues, ...sqlite.issues];
  return {
    healthy: !issues.length,
    issueCount: issues.length,
    issues,
    sqlServer,
    sqlite,
    completedAt: new Date().toISOString(),
  };
}

export const updateDefaultViews = (pool: SqlServerPool | null | undefined): Promise<ManagedViewsResult> =>
  withCompanyClient(pool, ensureManagedViews, { transaction: true });

/** What still lacks afterwards is told, and takes nothing back. */
export const updateDatabase = ({
  companyPool,
  ensureCompleteSchema,
}: Pick<FileMaintenanceContext, 'companyPool' | 'ensureCompleteSchema'>): Promise<SqlServerStructureAudit> =>
  withCompanyClient(
    companyPool,
    async (client) => {
      const databaseName = await currentDatabaseName(client);
      if (!ensureCompleteSchema) throw new Error('Database schema updater is unavailable');
      await ensureCompleteSchema(client, databaseName);
      await ensureManagedViews(client);
      return auditSqlServerClient(client);
    },
    { transaction: true },
  );
