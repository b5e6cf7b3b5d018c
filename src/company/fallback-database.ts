import type { CompanyFile } from '../contract/records.ts';
import { SAMPLE_COMPANY_FILES } from '../shared/company-files.ts';

/** Signed in to when no company file was chosen. */
export const fallbackDatabase: CompanyFile = SAMPLE_COMPANY_FILES[0]!;
