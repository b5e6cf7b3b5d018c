import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { getCompanyPool } from '../data/server/runtime.ts';
import { getLocalPrimaryDatabase } from '../local/store.ts';
import { ensureCompleteCompanySchema } from '../schema/complete.ts';
import { quoteSqlServerIdentifier } from './context.ts';
import { auditFileStructure, updateDatabase, updateDefaultViews } from './structure.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
});
afterAll(() => company.close());

const context = () => ({
  companyPool: getCompanyPool(company.databaseName),
  localDatabase: getLocalPrimaryDatabase(),
  ensureCompleteSchema: ensureCompleteCompanySchema,
});

test('what was lost by mistake is found, and comes back', async () => {
  expect(await auditFileStructure(context())).toMatchObject({ healthy: true, issueCount: 0 });

  await company.query('DROP VIEW morvane_invoice_headers_v');
  await company.query('DROP TABLE material_groups');
  await company.query(
    'ALTER TABLE accounting_auto_posting_lines DROP CONSTRAINT ck_accounting_auto_posting_lines_amounts',
  );
  context().localDatabase.exec('ALTER TABLE local_meta RENAME COLUMN value TO worth');
  expect((await auditFileStructure(context())).issues).toEqual([
    'جدول مفقود: material_groups',
    'جدول افتراضي مفقود: morvane_invoice_headers_v',
    'حقل محلي مفقود: local_meta.value',
  ]);

  expect(await updateDefaultViews(context().companyPool)).toMatchObject({ viewCount: 4 });
  expect(await updateDatabase(context())).toMatchObject({ healthy: true, foundTableCount: 44 });
  await expect(
    company.query(
      `INSERT INTO accounting_auto_posting_lines (posting_id, line_no, base_debit) VALUES (1, 1, -1)`,
    ),
  ).rejects.toThrow('ck_accounting_auto_posting_lines_amounts');
});

test('a piece that is missing is named', async () => {
  await expect(updateDefaultViews(null)).rejects.toThrow('SQL Server connection is unavailable');
  await expect(updateDatabase({ companyPool: context().companyPool })).rejects.toThrow(
    'Database schema updater is unavailable',
  );
  expect(quoteSqlServerIdentifier('a]b')).toBe('[a]]b]');
  expect(() => quoteSqlServerIdentifier('  ')).toThrow('Database name is required');
});
