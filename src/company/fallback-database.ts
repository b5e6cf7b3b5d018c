import type { CompanyFile } from '../contract/records.ts';

/** Signed in to when no company file was chosen. */
export const fallbackDatabase: CompanyFile = {
  name: 'ملفات الشركة لعام 2026',
  file: 'السحابة',
  database: 'MorDb001',
  provider: 'SQL Server Express',
};
