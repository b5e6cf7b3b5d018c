/** A new company file: a database with all its tables and first rows, and its row in the catalog. All of it or nothing. */
import type { BaseCurrencyFields, NewCompany } from '../contract/company.ts';
import type { CompanyFile } from '../contract/records.ts';
import { inTransaction, withCatalogClient, withCompanyTransaction } from '../data/clients.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { ensureDefaultAccountCards } from '../masters/default-chart.ts';
import { ensureAccountCardSchema } from '../schema/accounts.ts';
import { ensureCompleteCompanySchema } from '../schema/complete.ts';
import { currencies } from '../schema/currencies.ts';
import { prepareTables } from '../schema/engine/prepare-tables.ts';
import { ensureManagedViews } from '../schema/managed-views.ts';
import { assertSqlServerClientStructure } from '../schema/structure-audit.ts';
import { appUsers, companyProfile } from '../schema/users.ts';
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';
import { parseRate } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';
import { COMPANY_COLUMNS, ensureAppSchema, mapCompanyRow, type CompanyRow } from './catalog.ts';
import {
  createNamedDatabase,
  createNextDatabase,
  discardUnfinishedDatabase,
  finishDatabase,
  removeAbandonedDatabases,
  takeDescriptiveName,
} from './company-databases.ts';
import { createPasswordHash, createRecoveryCode, normalizeRecoveryCode } from './passwords.ts';

/** The administrator's recovery code is to be shown once. */
export async function createCompanyFile(
  form: NewCompany,
): Promise<{ company: CompanyFile; recoveryCode: string }> {
  const descriptiveName = cleanText(form.descriptiveName);
  if (!descriptiveName) throw new Error('Company name is required');
  if (!cleanText(form.adminUser)) throw new Error('User name is required');
  if ((form.adminPassword || '') !== (form.adminPasswordCheck || ''))
    throw new Error('Passwords do not match');

  return makeDatabase('', async (client, databaseName) => {
    if (!(await takeDescriptiveName(client, descriptiveName))) {
      throw new Error(`يوجد ملف شركة آخر باسم «${descriptiveName}». اختر اسماً آخر.`);
    }
    const recoveryCode = await seedCompanyDatabase(databaseName, form);
    const company = await registerCompany(client, databaseName, descriptiveName, form.currencyData);
    return { company, recoveryCode };
  });
}

/**
 * A new database with what `fill` makes of it: all of it or nothing. Without a requested name it takes the next free one.
 * The client holds the name until the end.
 */
export async function makeDatabase<Result>(
  requestedName: string,
  fill: (client: SqlServerClient, databaseName: string) => Promise<Result>,
): Promise<Result> {
  let databaseName = '';
  return withCatalogClient(async (client) => {
    await ensureAppSchema(client);
    await removeAbandonedDatabases(client);
    return inTransaction(client, async () => {
      databaseName = await (requestedName
        ? createNamedDatabase(client, requestedName)
        : createNextDatabase(client));
      return fill(client, databaseName);
    });
  }).catch(async (error: unknown) => {
    // What can't be cleared away now goes with the next creation.
    if (databaseName) await discardUnfinishedDatabase(databaseName).catch(() => undefined);
    throw error;
  });
}

async function registerCompany(
  client: SqlServerClient,
  databaseName: string,
  descriptiveName: string,
  currency: BaseCurrencyFields | undefined,
): Promise<CompanyFile> {
  await finishDatabase(client, databaseName);
  const { rows } = await client.query<CompanyRow>(
    `INSERT INTO morvane_companies (database_name, descriptive_name, currency_name)
VALUES ($1, $2, $3) RETURNING ${COMPANY_COLUMNS}`,
    [databaseName, descriptiveName, normalizeCurrencyCode(currency?.currencyName)],
  );
  return mapCompanyRow(rows[0]!);
}

/** Answers the administrator's recovery code. */
export async function seedCompanyDatabase(databaseName: string, form: NewCompany): Promise<string> {
  const recoveryCode = createRecoveryCode();
  const [password, recovery] = await Promise.all([
    createPasswordHash(form.adminPassword),
    createPasswordHash(normalizeRecoveryCode(recoveryCode)),
  ]);
  const baseCurrencyName = normalizeCurrencyCode(form.currencyData?.currencyName);
  await withCompanyTransaction(databaseName, async (client) => {
    await prepareTables(client, [companyProfile, appUsers, currencies]);
    await client.query(
      'INSERT INTO company_profile (id, descriptive_name, database_name) VALUES (1, $1, $2)',
      [cleanText(form.descriptiveName), databaseName],
    );
    const adminName = cleanText(form.adminUser);
    await client.query(
      `INSERT INTO app_users (username, display_name, password_salt, password_hash, recovery_salt, recovery_hash, is_admin)
VALUES ($1, LEFT($1, 200), $2, $3, $4, $5, 1)`,
      [adminName, password.passwordSalt, password.passwordHash, recovery.passwordSalt, recovery.passwordHash],
    );
    await insertBaseCurrency(client, baseCurrencyName, form.currencyData);
    await ensureAccountCardSchema(client, databaseName);
    await ensureDefaultAccountCards(client, baseCurrencyName, databaseName);
    await ensureCompleteCompanySchema(client, databaseName, baseCurrencyName);
    await ensureManagedViews(client);
    await assertSqlServerClientStructure(client);
  });
  return recoveryCode;
}

const insertBaseCurrency = (client: SqlServerClient, name: string, fields?: Partial<BaseCurrencyFields>) =>
  client.query(
    `INSERT INTO currencies (currency_name, latin_name, symbol, parts_name, latin_parts_name, parts_precision, rate, is_base)
VALUES ($1, $2, $3, $4, $5, $6, $7, 1)`,
    [
      name,
      cleanText(fields?.currencyLatinName) || 'US Dollar',
      cleanText(fields?.currencySymbol) || '$',
      cleanText(fields?.currencyPartsName) || 'Cent',
      cleanText(fields?.currencyLatinPartsName) || 'Cents',
      Number.parseInt(fields?.currencyPartsPrecision ?? '', 10) || 100,
      parseRate(fields?.currencyRate) || 1,
    ],
  );
