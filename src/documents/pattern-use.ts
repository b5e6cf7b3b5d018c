/** Which document patterns saved documents were entered under: these keep their type and can't be deleted. */
import { withActiveCompanyClient } from '../data/clients.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { DATED_DOCUMENTS, namesOf } from '../shared/documents/document-kinds.ts';
import { cleanText } from '../shared/values.ts';

const patternColumns = DATED_DOCUMENTS.flatMap((kind) => {
  const { table, patternColumns = [] } = namesOf(kind);
  return patternColumns.map((column) => [table, column] as const);
});

export async function getUsedDocumentPatternIds(patternIds: readonly unknown[]): Promise<Set<string>> {
  const ids = distinctIds(patternIds);
  return ids.length ? withActiveCompanyClient((client) => findUsedPatterns(client, ids)) : new Set();
}

const distinctIds = (ids: readonly unknown[]): string[] => [...new Set(ids.map(cleanText).filter(Boolean))];

/** The same within a save of patterns. */
export async function findUsedPatterns(
  client: SqlServerClient,
  patternIds: readonly unknown[],
): Promise<Set<string>> {
  const ids = distinctIds(patternIds);
  if (!ids.length) return new Set();
  const uses = patternColumns.map(
    ([table, column]) => `SELECT ${column} AS id FROM ${table} WHERE ${column} = ANY($1::text[])`,
  );
  const { rows } = await client.query(uses.join(' UNION '), [ids]);
  return new Set(rows.map(({ id }) => cleanText(id)));
}
