/** A company file is deleted as a whole, after a backup of it. */
import type { CompanyFile } from '../contract/records.ts';
import { withCatalogClient, withCompanyClient } from '../data/clients.ts';
import { clearCompanySchemaState } from '../data/prepared.ts';
import { closeCompanyPool } from '../data/server/runtime.ts';
import { getActiveDatabaseName, session } from '../data/session.ts';
import { writeLocalStatePatch } from '../local/state-file.ts';
import { closeCompany } from './active-company.ts';
import { ensureAppSchema, findCompanyFile, getCompanyCache, setCompanyCache } from './catalog.ts';
import { dropPhysicalCompanyDatabase } from './company-databases.ts';
import { createSafetyBackupForDatabase } from './safety-backups.ts';
import { listOthersAtWork } from './sessions.ts';

async function refuseWhileOthersWork(databaseName: string): Promise<void> {
  const working = await withCompanyClient(databaseName, (client) => listOthersAtWork(client, session.handle));
  if (working.length === 0) return;
  throw new Error(`يعمل في هذا الملف الآن: ${working.join('، ')}. لا يُحذف الملف قبل خروجهم منه.`);
}

/** The open company is closed with `close` when it is the one to go, once its backup stands. Answers the companies left. */
export async function deleteCompanyFile(
  databaseName: string,
  close: () => Promise<void> = closeCompany,
): Promise<CompanyFile[]> {
  const { database: name } = await findCompanyFile(databaseName);
  // One client for all of it: it fails when another server is chosen meanwhile, whose file of this name has no backup.
  await withCatalogClient(async (client) => {
    await ensureAppSchema(client);
    const { rows } = await client.query('SELECT DB_ID($1) AS id', [name]);
    // A deletion that broke off may have left the row of the catalog alone.
    if (rows[0]?.id != null) {
      await refuseWhileOthersWork(name);
      await createSafetyBackupForDatabase(name, 'before-delete');
      // A large one takes minutes.
      await refuseWhileOthersWork(name);
    }
    if (getActiveDatabaseName() === name) await close();
    await closeCompanyPool(name, 3000);
    clearCompanySchemaState(name);
    await dropPhysicalCompanyDatabase(client, name);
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
  return getCompanyCache();
}
