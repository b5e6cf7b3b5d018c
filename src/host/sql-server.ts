/** Connects the program to its SQL Server, and starts the local one where this computer can't have another. */
import { startLocalServer, type LocalCredentials } from '../../platform/sqlserver/start.ts';
import type { SqlServerSettings, SqlServerStatus } from '../contract/sql-server.ts';
import {
  getLocalSqlServerStatus,
  initializeLocalSqlServerRuntime,
  type RuntimeStart,
} from '../data/server/runtime.ts';
import { normalizeSqlServerSettings, readSqlServerSettings } from '../data/server/settings.ts';
import { session } from '../data/session.ts';
import { hydrateRuntimeCache } from '../data/start.ts';
import { getDesktop, state } from './state.ts';

let credentials: (() => LocalCredentials) | null = null;

export const signInToLocalServer = (): LocalCredentials | null => credentials?.() ?? null;

/** Ends in one of the states that the connection window shows. Throws only for typed settings that can't be right. */
export async function connectSqlServer(start: RuntimeStart = {}): Promise<SqlServerStatus> {
  const settings = start.settings ? normalizeSqlServerSettings(start.settings) : readStoredSettings();
  state.startupError = '';
  try {
    credentials =
      settings && (await startLocalServer({ ...settings, ...places(), environment: process.env }));
  } catch (error) {
    state.startupError = (error as Error).message;
    return getSqlServerStatus();
  }
  const status = await initializeLocalSqlServerRuntime(start);
  // What this desktop keeps belongs to a server, so it is recalled when that is known.
  if (!session.activeDatabase) hydrateRuntimeCache();
  return status;
}

export function getSqlServerStatus(): SqlServerStatus {
  const status = getLocalSqlServerStatus();
  return state.startupError ? { ...status, ok: false, state: 'error', error: state.startupError } : status;
}

const places = () => ({ userData: getDesktop().folders.userData, programs: state.programs });

/** What is wrong with a damaged file, the runtime tells. */
function readStoredSettings(): SqlServerSettings | null {
  try {
    return readSqlServerSettings(getDesktop().folders.userData);
  } catch {
    return null;
  }
}
