/** Who forgot his password sets a new one with a recovery code. Codes are shown once and kept as hashes. */
import type { PasswordChange, PasswordRecovery } from '../contract/company.ts';
import { withActiveCompanyClient, withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { session } from '../data/session.ts';
import { ensureUserRecoverySchema } from '../schema/users.ts';
import { cleanText } from '../shared/values.ts';
import { findCompanyFile } from './catalog.ts';
import { forgetOfflineLoginVerifier, rememberOfflineLoginVerifier } from './offline-sign-in.ts';
import {
  createPasswordHash,
  createRecoveryCode,
  normalizeRecoveryCode,
  verifyPasswordHash,
} from './passwords.ts';
import { findUserWithSecrets } from './users.ts';

async function issueRecoveryCode(client: SqlServerClient, userId: number): Promise<string> {
  const code = createRecoveryCode();
  const hash = await createPasswordHash(normalizeRecoveryCode(code));
  await client.query('UPDATE app_users SET recovery_salt = $2, recovery_hash = $3 WHERE id = $1', [
    userId,
    hash.passwordSalt,
    hash.passwordHash,
  ]);
  return code;
}

/** The new code of a user who had none; else empty. */
export async function ensureRecoveryCodeForUser(databaseName: string, username: string): Promise<string> {
  if (!databaseName.trim() || !username.trim()) return '';
  return withCompanyClient(databaseName, async (client) => {
    await ensureUserRecoverySchema(client, databaseName);
    const found = await findUserWithSecrets(client, username);
    if (!found || (found.secrets.recoverySalt && found.secrets.recoveryHash)) return '';
    return issueRecoveryCode(client, found.user.id);
  });
}

/** The code before stops working. */
export async function rotateActiveRecoveryCode(currentPassword: unknown): Promise<string> {
  const username = requireOnlineUser('لا يمكن إنشاء رمز استرداد أثناء العمل دون اتصال.');
  return withActiveCompanyClient(async (client) => {
    const found = await findUserWithSecrets(client, username);
    const isRight =
      found &&
      (await verifyPasswordHash(currentPassword, found.secrets.passwordSalt, found.secrets.passwordHash));
    if (!isRight) throw new Error('كلمة المرور الحالية غير صحيحة.');
    return issueRecoveryCode(client, found.user.id);
  });
}

function requireOnlineUser(offlineMessage: string): string {
  if (!session.activeDatabase || !session.activeUserName) throw new Error('تعذر تحديد المستخدم الحالي.');
  if (session.localReadOnlyMode) throw new Error(offlineMessage);
  return session.activeUserName;
}

async function storePassword(client: SqlServerClient, userId: number, password: string): Promise<void> {
  const { passwordSalt, passwordHash } = await createPasswordHash(password);
  await client.query('UPDATE app_users SET password_salt = $2, password_hash = $3 WHERE id = $1', [
    userId,
    passwordSalt,
    passwordHash,
  ]);
}

/** The code works again later. */
export async function recoverCompanyPassword(
  databaseName: string,
  {
    username: typedName,
    recoveryCode,
    newPassword,
    newPasswordConfirmation,
  }: Omit<PasswordRecovery, 'database'>,
): Promise<void> {
  const username = cleanText(typedName);
  const code = normalizeRecoveryCode(recoveryCode);
  if (!databaseName.trim() || !username || !code) throw new Error('أدخل اسم المستخدم ورمز الاسترداد.');
  if (newPassword !== newPasswordConfirmation) throw new Error('تأكيد كلمة المرور الجديدة غير مطابق.');
  const company = await findCompanyFile(databaseName);
  const { isActive } = await withCompanyTransaction(company.database, async (client) => {
    await ensureUserRecoverySchema(client, company.database);
    const found = await findUserWithSecrets(client, username);
    const { recoverySalt, recoveryHash } = found?.secrets ?? {};
    if (!found || !recoverySalt || !recoveryHash) {
      throw new Error('لم يتم إنشاء رمز استرداد لهذا المستخدم.');
    }
    if (!(await verifyPasswordHash(code, recoverySalt, recoveryHash))) {
      throw new Error('رمز الاسترداد غير صحيح.');
    }
    await storePassword(client, found.user.id, newPassword);
    return found.user;
  });
  // Without the server nobody could ask whether the user has been disabled.
  if (isActive) await rememberOfflineLoginVerifier(company.database, username, newPassword);
  else forgetOfflineLoginVerifier(company.database, username);
}

export async function changeActiveCompanyPassword({
  oldPassword,
  newPassword,
  newPasswordConfirmation,
}: PasswordChange): Promise<void> {
  const username = requireOnlineUser('لا يمكن تغيير كلمة المرور أثناء العمل دون اتصال.');
  if (newPassword === oldPassword) {
    throw new Error('يجب أن تختلف كلمة المرور الجديدة عن كلمة المرور الحالية.');
  }
  if (newPassword !== newPasswordConfirmation) throw new Error('تأكيد كلمة المرور الجديدة غير مطابق.');
  const { database } = session.activeDatabase!;
  const user = await withCompanyTransaction(database, async (client) => {
    const found = await findUserWithSecrets(client, username);
    if (!found) throw new Error('تعذر العثور على المستخدم الحالي.');
    const { passwordSalt, passwordHash } = found.secrets;
    if (!(await verifyPasswordHash(oldPassword, passwordSalt, passwordHash))) {
      throw new Error('كلمة المرور الحالية غير صحيحة.');
    }
    await storePassword(client, found.user.id, newPassword);
    return found.user;
  });
  await rememberOfflineLoginVerifier(database, username, newPassword, user);
}
