/** Company files: how their databases are named, and the one that stands in for none. */

/** Only databases of this form may be opened, created or dropped. */
export const isCompanyDatabaseName = (name: string): boolean => /^MorDb\d{3,}$/.test(name);

/** Stands in the sign-in and file windows until the host has answered. */
export const SAMPLE_COMPANY_FILES = [
  {
    name: 'ملفات الشركة لعام 2026',
    file: 'السحابة',
    database: 'MorDb001',
    provider: 'SQL Server Express',
  },
];
