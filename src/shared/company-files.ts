/** Stands in the sign-in and file windows until the host has answered. */
export const SAMPLE_COMPANY_FILES = [
  {
    name: 'ملفات الشركة لعام 2026',
    file: 'السحابة',
    database: 'MorDb001',
    provider: 'SQL Server Express',
  },
];
