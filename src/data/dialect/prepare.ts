/**
 * Which SQL to write: T-SQL, with four forms for which it has no short words.
 *
 * | | |
 * |---|---|
 * | `$1`, `$1::date` | a parameter, where needed with its type |
 * | `RETURNING id` | what was written. OUTPUT alone fails on tables with triggers |
 * | `ON CONFLICT (…) DO UPDATE SET …` | a row that may be there already |
 * | `= ANY($1::bigint[])` | a short list: each value becomes a parameter. `listed` takes long ones |
 *
 * Here they become T-SQL just before the statement runs, by a fixed list of text rules and no parser. Quoted text passes
 * unchanged, whatever it says. Older forms (`LIMIT 5`, `NOW()`, `TRUE`, `CREATE TABLE IF NOT EXISTS`) are still understood: write
 * none anew.
 */
import { translateCommonPostgresSyntax } from './common-syntax.ts';
import { translatePostgresUpsert, translateReturningClause } from './returned-rows.ts';
import { translatePostgresDdl } from './schema-statements.ts';
import { hideQuotedText } from './text.ts';

/** Takes the parameters of one statement; the text refers to each as `@name`. */
export interface ParameterSet {
  /** `type`: the cast that the statement had on the placeholder. */
  input(name: string, value: unknown, type?: string): unknown;
}

export function prepareSqlServerStatement(
  request: ParameterSet,
  statement: string,
  values: readonly unknown[] = [],
): string {
  const { text, show } = hideQuotedText(statement);
  const translated = translateReturningClause(
    translateLimitClause(translatePostgresUpsert(translateCommonPostgresSyntax(translatePostgresDdl(text)))),
  );
  return assertNativeSqlServerStatement(show(bindPostgresStyleParameters(request, translated, values)));
}

export function translateLimitClause(statement: string): string {
  const limit = /\s+LIMIT\s+(\d+)\s*;?\s*$/i.exec(statement);
  const select = limit && /^\s*SELECT\s+(?!\s|TOP\b)/i.exec(statement)?.[0];
  if (!select) return statement;
  return `${select}TOP (${limit[1]}) ${statement.slice(select.length, limit.index)}`;
}

export function bindPostgresStyleParameters(
  request: ParameterSet,
  statement: string,
  values: readonly unknown[] = [],
): string {
  const declared = new Set<string>();
  const declare = (name: string, value: unknown, type?: string): string => {
    if (!declared.has(name)) {
      declared.add(name);
      request.input(name, value, type);
    }
    return `@${name}`;
  };
  return statement
    .replace(/=\s*ANY\(\$(\d+)::\w+\[\]\)/gi, (_match, number: string) => {
      const list = values[Number(number) - 1];
      if (!Array.isArray(list) || !list.length) return 'IN (SELECT NULL WHERE 1 = 0)';
      const names = list.map((value, index) => declare(`morvane_${number}_${index}`, value));
      return `IN (${names.join(', ')})`;
    })
    .replace(/\$(\d+)(?:::(\w+)(?:\[\])?)?/g, (_match, number: string, type?: string) =>
      declare(`morvane_${number}`, values[Number(number) - 1] ?? null, type?.toLowerCase()),
    );
}

const dialectLeftovers: readonly RegExp[] = [
  /\bON\s+CONFLICT\b/i,
  /\bRETURNING\b/i,
  /::[a-z_]/i,
  /\bANY\s*\(/i,
  /\bLIMIT\s+\d+\b/i,
  /\bCREATE\s+TABLE\s+IF\s+NOT\s+EXISTS\b/i,
  /\bADD\s+COLUMN\s+IF\s+NOT\s+EXISTS\b/i,
  /\b(?:BIGSERIAL|TIMESTAMPTZ|JSONB)\b/i,
  /\bBTRIM\s*\(/i,
  /\bNOW\s*\(/i,
  /\bCURRENT_DATE\b/i,
  /\bpg_(?:catalog|advisory|tables|class|attribute)\b/i,
  /\bcurrent_schemas\s*\(/i,
  /\bjsonb_to_recordset\s*\(/i,
  /\bDISTINCT\s+ON\s*\(/i,
  /\bFILTER\s*\(/i,
];
const anyLeftover = new RegExp(dialectLeftovers.map((pattern) => pattern.source).join('|'), 'i');

export function assertNativeSqlServerStatement(statement: string): string {
  if (!anyLeftover.test(statement)) return statement;
  const { text } = hideQuotedText(statement);
  const leftover = dialectLeftovers.find((pattern) => pattern.test(text));
  if (!leftover) return statement;
  throw Object.assign(new Error(`PostgreSQL-only SQL reached the SQL Server boundary: ${leftover}`), {
    failedSql: statement,
  });
}
