/**
 * Copies the open company file into a new one, for when something is wrong with the old: by the server's own backup, which
 * is checked before the copy is offered. The open file stays as it is.
 */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { hostname } from 'node:os';
import type { FileMaintenanceResult } from '../contract/file-maintenance.ts';
import { withClient, withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { quoteSqlServerIdentifier as quote } from '../data/dialect/text.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { closeCompanyPool, withPatientPool } from '../data/server/runtime.ts';
import { getBaseCurrencyName, requireActiveDatabaseName, session } from '../data/session.ts';
import { sqlLiteral } from '../schema/engine/statements.ts';
import { cleanText } from '../shared/values.ts';
import { finishDatabase, takeFreeDescriptiveName } from './company-databases.ts';
import { makeDatabase } from './creation.ts';

export interface CleanCopyResult extends FileMaintenanceResult {
  sourceDatabaseName: string;
  databaseName: string;
  copiedTableCount: number;
  newFile: string;
  details: string[];
}

const COPY_MARK = ' - نسخة مصانة';

export async function createCleanMaintenanceCompanyFile(): Promise<CleanCopyResult> {
  const sourceDatabaseName = requireActiveDatabaseName();
  const name = cleanText(session.activeDatabase?.name) || sourceDatabaseName;
  const currencyName = getBaseCurrencyName() || 'USD';
  return withPatientPool(sourceDatabaseName, (pool) =>
    withClient(pool, async (server) => {
      const files = await readFiles(server, sourceDatabaseName);
      const backup = backupPathBeside(files[0]!.path, sourceDatabaseName);
      await removeBackup(server, backup);
      try {
        await server.query(
          `BACKUP DATABASE ${quote(sourceDatabaseName)} TO DISK = ${sqlLiteral(backup)} WITH COPY_ONLY, INIT, CHECKSUM`,
        );
        return await makeDatabase('', async (catalog, databaseName) => {
          await restoreAs(server, databaseName, backup, files);
          const copyName = await takeFreeDescriptiveName(catalog, name + COPY_MARK);
          const copiedTableCount = await makeItsOwn(databaseName, copyName);
          await assertSound(server, databaseName);
          await finishDatabase(catalog, databaseName);
          await catalog.query(
            `INSERT INTO morvane_companies (database_name, descriptive_name, file_location, currency_name, exchange_rate, provider)
VALUES ($1, LEFT($2, 255), N'محلي', $3, 1, N'SQL Server Express')`,
            [databaseName, copyName, currencyName],
          );
          return {
            sourceDatabaseName,
            databaseName,
            copiedTableCount,
            newFile: `${copyName} (${databaseName})`,
            details: [
              `تم إنشاء ${databaseName} ونسخ بيانات ${sourceDatabaseName} إليه دون تغيير الملف المفتوح.`,
            ],
          };
        });
      } finally {
        await removeBackup(server, backup);
      }
    }),
  );
}

// ── files, which stand on the server's computer ──────────────────────────────────────────────────────────────

interface DatabaseFile {
  logicalName: string;
  path: string;
  isLog: boolean;
}

async function readFiles(server: SqlServerClient, databaseName: string): Promise<DatabaseFile[]> {
  const { rows } = await server.query(
    'SELECT name, physical_name, type_desc FROM sys.master_files WHERE database_id = DB_ID($1) ORDER BY file_id',
    [databaseName],
  );
  if (!rows.length) throw new Error('تعذر قراءة ملفات قاعدة الشركة المفتوحة');
  return rows.map((row) => ({
    logicalName: String(row.name),
    path: String(row.physical_name),
    isLog: row.type_desc === 'LOG',
  }));
}

/** With the separator behind it. The server's system may be another one than ours. */
const folderOf = (path: string): string =>
  path.slice(0, Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);

/** The same folders and endings under the new name. */
export function placeFiles(files: readonly DatabaseFile[], databaseName: string): string[] {
  let dataFiles = 0;
  return files.map(({ path, isLog }) => {
    const ending = /\.[^.\\/]+$/.exec(path)?.[0] ?? (isLog ? '.ldf' : '.mdf');
    if (!isLog) dataFiles += 1;
    const suffix = isLog ? '_log' : dataFiles > 1 ? `_data${dataFiles}` : '';
    return folderOf(path) + databaseName + suffix + ending;
  });
}

/**
 * On Windows both the server and this program can write and delete in the folder that all users share. The same name each
 * time: what a killed copy has left there goes with the next one. No other desktop uses it.
 */
export function backupPathBeside(dataFile: string, databaseName: string): string {
  const name = `morvane-maintenance-${hostname().replace(/[^\w-]/g, '_')}-${databaseName}.bak`;
  if (!dataFile.includes('\\')) return folderOf(dataFile) + name;
  return `${process.env.PUBLIC || 'C:\\Users\\Public'}\\Documents\\${name}`;
}

async function removeBackup(server: SqlServerClient, path: string): Promise<void> {
  const isRemoved =
    existsSync(path) &&
    (await rm(path).then(
      () => true,
      () => false,
    ));
  if (isRemoved) return;
  // On another computer, or not ours to delete: then the server alone can, and may refuse. The copy stands all the same.
  await server.query(`EXEC master.dbo.xp_delete_file 0, ${sqlLiteral(path)}`).catch(() => undefined);
}

// ── the copy ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Takes the place of the empty database that has kept the name free. */
async function restoreAs(
  server: SqlServerClient,
  databaseName: string,
  backup: string,
  files: readonly DatabaseFile[],
): Promise<void> {
  await closeCompanyPool(databaseName);
  const places = placeFiles(files, databaseName);
  const moves = files.map(
    ({ logicalName }, index) => `MOVE ${sqlLiteral(logicalName)} TO ${sqlLiteral(places[index])}`,
  );
  await server.query(`DROP DATABASE ${quote(databaseName)}`);
  await server.query(
    `RESTORE DATABASE ${quote(databaseName)} FROM DISK = ${sqlLiteral(backup)} WITH ${moves.join(', ')}, RECOVERY`,
  );
}

async function assertSound(server: SqlServerClient, databaseName: string): Promise<void> {
  try {
    await server.query(`DBCC CHECKDB (${quote(databaseName)}) WITH NO_INFOMSGS`);
  } catch (error) {
    const message = 'لم تجتز النسخة فحص السلامة فلم تُحفظ. قد تكون في بيانات الملف المفتوح أضرار.';
    throw new Error(message, { cause: error });
  }
}

/** Nobody is signed in to it yet. Answers how many tables it has. */
async function makeItsOwn(databaseName: string, name: string): Promise<number> {
  await withCompanyTransaction(databaseName, async (client) => {
    await client.query('DELETE FROM user_sessions');
    await client.query(
      'UPDATE company_profile SET database_name = $1, descriptive_name = LEFT($2, 255) WHERE id = 1',
      [databaseName, name],
    );
  });
  return withCompanyClient(databaseName, async (client) => {
    const { rows } = await client.query('SELECT COUNT(*) AS count FROM sys.tables WHERE is_ms_shipped = 0');
    return Number(rows[0]?.count);
  });
}
