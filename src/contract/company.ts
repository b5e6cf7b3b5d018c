/** Company files, SQL Server, sign-in and administration. */

import type { BridgeResult } from './forms.ts';
import { withArgument, withoutArgument, withTruthValue } from './forms.ts';
import type { CompanyFile, FileYear, UserSummary } from './records.ts';
import type { SqlServerSettings, SqlServerStatus } from './sql-server.ts';

/** The base currency as the wizard collects it. */
export interface BaseCurrencyFields {
  currencyName: string;
  currencyLatinName: string;
  currencySymbol: string;
  currencyPartsName: string;
  currencyLatinPartsName: string;
  currencyPartsPrecision: string;
  currencyRate: string;
}

export interface NewCompany {
  descriptiveName: string;
  adminUser: string;
  /** May be empty. */
  adminPassword: string;
  adminPasswordCheck: string;
  currencyData: BaseCurrencyFields;
}

/** Without a company chosen before, `database` names the one to sign in to. */
export interface SignIn {
  username: string;
  password: string;
  database?: CompanyFile | null;
}

export interface PasswordRecovery {
  username: string;
  recoveryCode: string;
  newPassword: string;
  newPasswordConfirmation: string;
  database?: CompanyFile | null;
}

export interface PasswordChange {
  oldPassword: string;
  newPassword: string;
  newPasswordConfirmation: string;
}

/** A user of the open company, as administrators see him. Times are ISO texts. */
export interface AppUser extends UserSummary {
  id: number;
  createdAt: string | null;
  updatedAt: string | null;
  lastLoginAt: string | null;
  activeSessionCount: number;
}

export interface UserForm {
  username: string;
  /** Empty: the user name. */
  displayName: string;
  isAdmin: boolean;
  isActive?: boolean;
}

export interface NewUser extends UserForm {
  password: string;
}

export type UserIdentity = Pick<AppUser, 'username' | 'displayName' | 'isAdmin' | 'isActive'>;

export interface UserChange extends UserForm {
  id: number | null;
  /** As the window has read him. What it hasn't changed stays as another administrator may have saved it since. */
  loaded?: UserIdentity | null;
  /** As it was loaded. */
  previousUsername: string;
}

export interface PasswordReset {
  id: number;
  username: string;
  password: string;
}

export interface UserSession {
  id: number;
  userId: number;
  username: string;
  displayName: string;
  computerName: string;
  ipAddress: string;
  signedInAt: string | null;
  lastSeenAt: string | null;
  signedOutAt: string | null;
  signedOutReason: string;
  /** The asking desktop's own. */
  isCurrent: boolean;
}

/** `signedOut`: the session was ended elsewhere, and this desktop has to close the company. */
export type HeartbeatAnswer =
  { ok: true; offline: boolean } | { ok: false; signedOut?: true; error?: string };

/** In development runs a failure names the statement that failed. */
interface FailedStatement {
  debugSql?: string;
}

export const companyRequests = {
  /** `ok`: there is a server to work with. */
  getLocalSqlServerStatus: withoutArgument<SqlServerStatus>(),
  /** With the stored settings when none are given. Settings that can't be right fail the request itself. */
  initializeLocalSqlServer: withArgument<
    (Partial<SqlServerSettings> & { password?: string }) | void,
    SqlServerStatus
  >(),

  /** Read afresh from the catalog: the open company or the last one first, then the newest. */
  listCompanies: withoutArgument<
    BridgeResult<{
      companies: CompanyFile[];
      loading: false;
      /** Where a deleted one is kept. */
      backupFolder: string;
    }>
  >(),
  /** Answers after the user has dismissed the notice with the administrator's recovery code. */
  createCompany: withArgument<NewCompany, BridgeResult<{ company: CompanyFile }> & FailedStatement>(),
  /** With the password of one of its administrators; answers the companies that are left. */
  deleteCompany: withArgument<
    { database: string; password: string },
    BridgeResult<{ companies: CompanyFile[] }>
  >(),
  /** The company being signed in to, else the open one. */
  getActiveDatabase: withoutArgument<CompanyFile | null>(),
  hasActiveDatabase: withoutArgument<boolean>(),
  /** Of the open company. */
  getFileYear: withoutArgument<BridgeResult<{ year: FileYear }>>(),
  /** A company file is being chosen. */
  getDatabaseSelectionState: withoutArgument<boolean>(),
  /** False: windows still work on it, and the user has been told. */
  closeActiveDatabase: withoutArgument<boolean>(),

  verifyPassword: withArgument<SignIn, BridgeResult<{ offline: boolean; user: UserSummary }>>(),
  /** Answers after the user has dismissed the notice of success. */
  recoverPassword: withArgument<PasswordRecovery, BridgeResult>(),
  /** Makes room in the password window for the fields of a recovery. False: the window is gone. */
  setPasswordRecoveryMode: withTruthValue<boolean>(),
  /** Answers after the user has dismissed the notice of success. */
  changePassword: withArgument<PasswordChange, BridgeResult>(),
  /** The only answer that carries a recovery code: the window shows it once. */
  rotatePasswordRecoveryCode: withArgument<
    { currentPassword: string },
    BridgeResult<{ recoveryCode: string }>
  >(),

  /** `ok`: somebody is signed in. */
  getActiveUser: withoutArgument<{ ok: boolean; offline: boolean; user: UserSummary | null }>(),
  heartbeatActiveSession: withoutArgument<HeartbeatAnswer>(),

  // For administrators
  listUsers: withoutArgument<BridgeResult<{ users: AppUser[]; activeUserId: number }>>(),
  createUser: withArgument<NewUser, BridgeResult<{ user: AppUser }>>(),
  updateUser: withArgument<UserChange, BridgeResult<{ user: AppUser }>>(),
  resetUserPassword: withArgument<PasswordReset, BridgeResult>(),
  listActiveUserSessions: withoutArgument<BridgeResult<{ sessions: UserSession[] }>>(),
  /** `isCurrent`: the caller has ended its own session. */
  disconnectUserSession: withArgument<number, BridgeResult<{ id: number; isCurrent: boolean }>>(),
};
