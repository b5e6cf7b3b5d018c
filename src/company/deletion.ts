/** A company file is deleted as a whole, by one of its administrators and after a backup of it. */
import type { CompanyFile } from '../contract/records.ts';
import { withCatalogClient, withCompanyClient } from '../data/clients.ts';
import { clearCompanySchemaState } from '../data/prepared.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { isDamagedFileError } from '../data/server/failures.ts';
import { tableExists } from '../data/server/probes.ts';
import { closeCompanyPool } from '../data/server/runtime.ts';
import { getActiveDatabaseName, session } from '../data/session.ts';
import { writeLocalStatePatch } from '../local/state-file.ts';
import { closeCompany } from './active-company.ts';
import { ensureAppSchema, findCompanyFile, getCompanyCache, setCompanyCache } from './catalog.ts';
import { dropPhysicalCompanyDatabase } from './company-databases.ts';
import { verifyPasswordHash } from './passwords.ts';
import { createSafetyBackupForDatabase } from './safety-backups.ts';
import { listOthersAtWork } from './sessions.ts';

async function refuseWhileOthersWork(databaseName: string): Promise<void> {
  const working = await withCompanyClient(databaseName, (client) => listOthersAtWork(client, session.handle));
  if (working.length === 0) return;
  throw new Error(`يعمل في هذا الملف الآن: ${working.join('، ')}. لا يُحذف الملف قبل خروجهم منه.`);
}

/** Whoever sits at the desktop may not belong to the firm. */
const refuseStranger = (databaseName: string, password: string): Promise<void> =>
  withCompanyClient(databaseName, async (client) => {
    if (!(await tableExists(client, 'app_users'))) return;
    const { rows } = await client.query<{ password_salt: string | null; password_hash: string | null }>(
      'SELECT password_salt, password_hash FROM app_users WHERE is_admin = 1 AND is_active = 1',
    );
    for (const { password_salt: salt, password_hash: hash } of rows) {
      if (await verifyPasswordHash(password, salt, hash)) return;
    }
    if (rows.length > 0) throw new Error('كلمة المرور غير صحيحة. أدخل كلمة مرور أحد مديري هذا الملف.');
  });

/** It shows in the error, or in the state that the server has given the file since. */
async function isDamaged(client: SqlServerClient, databaseName: string, error: unknown): Promise<boolean> {
  if (isDamagedFileError(error)) return true;
  const { rows } = await client.query('SELECT state_desc AS state FROM sys.databases WHERE name = $1', [
    databaseName,
  ]);
  return ['SUSPECT', 'RECOVERY_PENDING'].includes(String(rows[0]?.state));
}

export interface Deletion {
  /** Of one of its administrators. */
  password: string;
  /** Closes the open company when it is the one to go, once its backup stands. */
  close?: () => Promise<void>;
}

/**
 * Answers the companies left. A damaged file can't be backed up, nor ask for a password: it only leaves the list, and its data
 * stay for whoever can mend them.
 */
export async function deleteCompanyFile(
  databaseName: string,
  { password, close = closeCompany }: Deletion,
): Promise<{ companies: CompanyFile[]; leavesData: boolean }> {
  const { database: name } = await findCompanyFile(databaseName);
  let leavesData = false;
  // One client for all of it: it fails when another server is chosen meanwhile, whose file of this name has no backup.
  await withCatalogClient(async (client) => {
    await ensureAppSchema(client);
    const { rows } = await client.query('SELECT DB_ID($1) AS id', [name]);
    // A deletion that broke off may have left the row of the catalog alone.
    if (rows[0]?.id != null) {
      try {
        await refuseStranger(name, password);
        await refuseWhileOthersWork(name);
        await createSafetyBackupForDatabase(name, 'before-delete');
        // A large one takes minutes.
        await refuseWhileOthersWork(name);
      } catch (error) {
        if (!(await isDamaged(client, name, error))) throw error;
        leavesData = true;
      }
    }
    if (getActiveDatabaseName() === name) await close();
    await closeCompanyPool(name, 3000);
    clearCompanySchemaState(name);
    if (!leavesData) await dropPhysicalCompanyDatabase(client, name);
    await client.query(
      `DELETE FROM morvane_companies
OUTPUT DELETED.database_name INTO morvane_deleted_companies (database_name) WHERE database_name = $1`,
      [name],
    );
  });
  setCompanyCache(getCompanyCache().filter(({ database }) => database !== name));
  if (session.lastOpenedDatabase?.database === name) {
    session.lastOpenedDatabase = session.activeDatabase ?? getCompanyCache()[0] ?? null;
  }
  writeLocalStatePatch({ lastOpenedDatabase: session.lastOpenedDatabase });
  return { companies: getCompanyCache(), leavesData };
}
