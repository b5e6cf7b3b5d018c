/** Secrets of users are kept as salted hashes alone: passwords, recovery codes and what allows a sign-in offline. */
import { pbkdf2, randomBytes, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

export interface PasswordHash {
  passwordSalt: string | null;
  passwordHash: string | null;
}

const derive = promisify(pbkdf2);

/** The salt goes in as the text in which it is stored. */
const hashWith = (password: string, salt: string): Promise<Buffer> =>
  derive(password, salt, 120_000, 32, 'sha256');

/** An empty password has no hash. */
export async function createPasswordHash(password: unknown): Promise<PasswordHash> {
  const text = asTyped(password);
  if (!text) return { passwordSalt: null, passwordHash: null };
  const passwordSalt = randomBytes(16).toString('hex');
  return { passwordSalt, passwordHash: (await hashWith(text, passwordSalt)).toString('hex') };
}

/** Without a stored hash only the empty password is right. */
export async function verifyPasswordHash(
  password: unknown,
  passwordSalt: string | null | undefined,
  passwordHash: string | null | undefined,
): Promise<boolean> {
  const text = asTyped(password);
  if (!passwordSalt || !passwordHash) return text === '';
  const given = await hashWith(text, passwordSalt);
  const stored = Buffer.from(passwordHash, 'hex');
  return given.length === stored.length && timingSafeEqual(given, stored);
}

const asTyped = (password: unknown): string => (typeof password === 'string' ? password : '');

/** "MORVANE-" and six groups of four digits. */
export function createRecoveryCode(): string {
  const digits = randomBytes(12).toString('hex').toUpperCase();
  return `MORVANE-${digits.match(/.{4}/g)!.join('-')}`;
}

/** The form that is hashed: how the user writes letters, dashes and spaces doesn't matter. */
export const normalizeRecoveryCode = (code: unknown): string =>
  asTyped(code)
    .replace(/[^A-Za-z0-9]/g, '')
    .toUpperCase();
