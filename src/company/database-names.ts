/** How the databases of company files are named, and which file is offered first. */
import type { CompanyFile } from '../contract/records.ts';
import { cleanText } from '../shared/values.ts';

/** Empty for log files and files of other databases. */
export function getCompanyDatabaseNameFromPhysicalPath(path: string): string {
  const digits = /(?:^|[\\/])MorDb(\d+)\.[mn]df$/i.exec(path.trim())?.[1];
  return digits ? `MorDb${digits}` : '';
}

/** The smallest free number. A data file that was left behind keeps its number too. */
export function getNextCompanyDatabaseName(
  names: readonly string[] = [],
  physicalPaths: readonly string[] = [],
): string {
  const taken = new Set(
    [...names, ...physicalPaths.map(getCompanyDatabaseNameFromPhysicalPath)].map((name) =>
      Number(/^MorDb(\d+)$/.exec(name.trim())?.[1]),
    ),
  );
  let number = 1;
  while (taken.has(number)) number += 1;
  return `MorDb${String(number).padStart(3, '0')}`;
}

/** The list with that company first; unchanged without it. */
export function moveDatabaseFirst(
  companies: readonly CompanyFile[],
  first: CompanyFile | null | undefined,
): CompanyFile[] {
  const found = cleanText(first?.database) && companies.find(({ database }) => database === first?.database);
  return found ? [found, ...companies.filter(({ database }) => database !== found.database)] : [...companies];
}
