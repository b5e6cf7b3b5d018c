/**
 * Before a window shows the final accounts anew: brings what they are made of up to date, and tells since when it is. As long
 * as no table changes, on whichever desktop, that moment is handed out again for a while.
 */
import type { FinalAccountRefresh, FinalAccountRefreshOptions } from '../../contract/engine-reports.ts';
import { withCompanyClient } from '../../data/clients.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { ensureActiveAccountingEngine, refreshActiveAccountingEngine } from '../refresh.ts';

const FINAL_ACCOUNT_REFRESH_MAX_AGE_MS = 60_000;

const CHANGES = `SELECT SUM(v.change_version) AS changes FROM (
  SELECT change_version FROM dbo.morvane_connector_table_versions
  UNION ALL SELECT change_version FROM dbo.morvane_derived_table_versions
) AS v`;

const lastRefreshes = new Map<string, { at: number; changes: string }>();

export async function refreshFinalAccountData(
  { force = false, maxAgeMs }: FinalAccountRefreshOptions = {},
  now: () => number = Date.now,
): Promise<FinalAccountRefresh> {
  const databaseName = requireActiveDatabaseName();
  await (force ? refreshActiveAccountingEngine() : ensureActiveAccountingEngine());
  const { rows } = await withCompanyClient(databaseName, (client) => client.query(CHANGES));
  const changes = String(rows[0]?.changes);
  const last = lastRefreshes.get(databaseName);
  const maxAge =
    Number.isFinite(maxAgeMs) && Number(maxAgeMs) >= 0 ? Number(maxAgeMs) : FINAL_ACCOUNT_REFRESH_MAX_AGE_MS;
  const cached = !force && last?.changes === changes && now() - last.at < maxAge;
  const at = cached ? last.at : now();
  lastRefreshes.set(databaseName, { at, changes });
  return { databaseName, refreshedAt: new Date(at).toISOString(), cached };
}
