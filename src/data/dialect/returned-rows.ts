/** Upserts and RETURNING: writes that answer the rows they changed. */
import { quoteSqlServerIdentifier, splitSqlList, trimStatement } from './text.ts';

/**
 * Takes plain names with dots and commas at the very end. `RETURNING UPPER(name)` doesn't fit,
 * stays in the text and is refused by the final check.
 */
const returningList = /\s+RETURNING\s+([\w.,\s]+)$/i;
const plainIdentifier = /^[a-z_]\w*$/i;

/**
 * Cuts the table in front, `cards.document_id` to `document_id`, because INSERTED or DELETED takes
 * its place.
 */
const returningItems = (list: string): string[] =>
  list.split(',').map((item) => item.trim().replace(/^[a-z_]\w*\./i, ''));

const outputColumnList = (list: string, rowSet: 'INSERTED' | 'DELETED'): string =>
  returningItems(list)
    .map((item) => `${rowSet}.${item}`)
    .join(', ');

const returningColumnNames = (list: string): string[] =>
  returningItems(list).filter((item) => plainIdentifier.test(item));

/**
 * The names after INTO must be those that `wrapTriggerSafeOutput` declares for the variable.
 */
const outputClause = (list: string, rowSet: 'INSERTED' | 'DELETED'): string => {
  const names = returningColumnNames(list).map(quoteSqlServerIdentifier).join(', ');
  return `OUTPUT ${outputColumnList(list, rowSet)} INTO @morvane_dml_output (${names})`;
};

const decimalColumns = new Set([
  'rate',
  'rate_to_base',
  'exchange_rate',
  'equivalent_rate',
  'foreign_total',
  'base_total',
  'subtotal',
  'total',
]);

/**
 * By table, then by column. Lookups use lower case while names are stored as given, so declare
 * them in lower case.
 */
const declaredTypes = new Map<string, Map<string, string>>();

/** Tells what the columns of a table hold. The first word counts: further columns are added to a table that stands. */
export function declareColumnTypes(
  tableName: string,
  types: readonly [column: string, type: string][],
): void {
  const known = declaredTypes.get(tableName) ?? new Map<string, string>();
  for (const [column, type] of types) if (!known.has(column)) known.set(column, type);
  declaredTypes.set(tableName, known);
}

/**
 * Lengths don't count: NVARCHAR(255) and NVARCHAR(MAX) are one kind, and so are DECIMAL and
 * NUMERIC.
 */
const kindOfType = (type: string): string => type.replace(/\(.*/, '').replace('DECIMAL', 'NUMERIC');

/** By the column's name, unless its table is known to hold something else: `pattern_id` is a text. */
function sqlServerOutputColumnType(tableName: string, columnName: string): string {
  const byName = guessColumnType(columnName);
  const declared = declaredTypes.get(tableName.toLowerCase())?.get(columnName.toLowerCase());
  // Within one kind the guess wins, as it is the roomier: a rate declared NUMERIC(24, 10) passes
  // through DECIMAL(38, 10).
  return declared && kindOfType(declared) !== kindOfType(byName) ? declared : byName;
}

/**
 * The first rule that fits decides, so `is_due_date` would be BIT, not DATE. A number whose name
 * no rule knows comes back as text unless its table is declared.
 */
function guessColumnType(columnName: string): string {
  const name = columnName.toLowerCase();
  if (name === 'id' || (name.endsWith('_id') && name !== 'document_id')) return 'BIGINT';
  if (name === 'parts_precision' || name === 'revision') return 'INT';
  if (name.startsWith('is_')) return 'BIT';
  if (name.endsWith('_date')) return 'DATE';
  if (name.endsWith('_at')) return 'DATETIMEOFFSET';
  if (decimalColumns.has(name)) return 'DECIMAL(38, 10)';
  return 'NVARCHAR(MAX)';
}

/** SQL Server refuses a bare OUTPUT on a table with triggers, so the rows pass through a variable. */
function wrapTriggerSafeOutput(tableName: string, names: string[], statement: string): string {
  if (!names.length) return statement;
  const quoted = names.map(quoteSqlServerIdentifier);
  const columns = names.map(
    (name, index) => `${quoted[index]} ${sqlServerOutputColumnType(tableName, name)}`,
  );
  return [
    `DECLARE @morvane_dml_output TABLE (${columns.join(', ')});`,
    statement,
    `SELECT ${quoted.join(', ')} FROM @morvane_dml_output;`,
  ].join('\n');
}

/**
 * The lazy groups stretch until the next keyword fits, so `VALUES (1, COALESCE($1, 2)) ON
 * CONFLICT` gives `1, COALESCE($1, 2)` in spite of the inner parenthesis. A table with a schema in
 * front doesn't match.
 */
const upsert =
  /^INSERT\s+INTO\s+([a-z_]\w*)\s*\(([^]*?)\)\s*VALUES\s*\(([^]*?)\)\s*ON\s+CONFLICT\s*\(([^]*?)\)\s*DO\s+UPDATE\s+SET\s+([^]+)$/i;

export function translatePostgresUpsert(statement: string): string {
  if (!/\bCONFLICT\b/i.test(statement)) return statement;
  const text = trimStatement(statement);
  const returning = returningList.exec(text);
  // RETURNING is cut off first, or the last group would take it for part of the assignments.
  const match = upsert.exec(returning ? text.slice(0, returning.index) : text);
  if (!match) return statement;

  const [columns, values, conflictColumns, assignments] = match.slice(2).map(splitSqlList) as [
    string[],
    string[],
    string[],
    string[],
  ];
  const insertedNames = new Set(columns.map((column) => column.toLowerCase()));
  // The MERGE compares `source` columns, so a conflict column must be among those inserted. An
  // unchanged statement still holds ON CONFLICT, and the final check refuses it.
  if (
    !columns.length ||
    values.length !== columns.length ||
    !conflictColumns.length ||
    !assignments.length ||
    conflictColumns.some((column) => !insertedNames.has(column.toLowerCase()))
  ) {
    return statement;
  }

  const quoted = columns.map(quoteSqlServerIdentifier);
  // Each value gets its column's name, so that `EXCLUDED.b` can become `source.[b]`.
  const source = values.map((value, index) => `${value} AS ${quoted[index]}`);
  const matches = conflictColumns
    .map(quoteSqlServerIdentifier)
    .map((column) => `target.${column} = source.${column}`);
  const updates = assignments.map((assignment) => {
    const [, column, expression] = /^([a-z_]\w*)\s*=\s*([^]+)$/i.exec(assignment) ?? [];
    if (!column || !expression) return assignment;
    return `target.[${column}] = ${expression.replace(/\bEXCLUDED\.([a-z_]\w*)/gi, 'source.[$1]')}`;
  });
  const merge = [
    // Without HOLDLOCK two desktops that save the same new key at once would both insert it.
    `MERGE INTO [${match[1]}] WITH (HOLDLOCK) AS target`,
    `USING (SELECT ${source.join(', ')}) AS source`,
    `ON ${matches.join(' AND ')}`,
    `WHEN MATCHED THEN UPDATE SET ${updates.join(', ')}`,
    `WHEN NOT MATCHED THEN INSERT (${quoted.join(', ')}) VALUES (${quoted.map((column) => `source.${column}`).join(', ')})`,
  ];
  const list = returning?.[1];
  if (!list) return `${merge.join('\n')};`;
  // OUTPUT is the last clause of a MERGE, so the semicolon goes after it.
  return wrapTriggerSafeOutput(
    match[1]!,
    returningColumnNames(list),
    `${merge.join('\n')}\n${outputClause(list, 'INSERTED')};`,
  );
}

/**
 * DELETE answers the rows as they were, the others as they are after the write. An UPDATE or
 * DELETE without WHERE has no place for OUTPUT here; its RETURNING stays and is refused.
 */
const returningForms = [
  { write: /^INSERT\s+INTO\s+([a-z_][\w.]*)/i, outputBefore: /\s+VALUES\s*\(/i, rowSet: 'INSERTED' },
  { write: /^DELETE\s+FROM\s+([a-z_][\w.]*)/i, outputBefore: /\s+WHERE\s/i, rowSet: 'DELETED' },
  { write: /^UPDATE\s+([a-z_][\w.]*)/i, outputBefore: /\s+WHERE\s/i, rowSet: 'INSERTED' },
] as const;

/** An update of several tables names the one that it writes by its alias. */
function findTableName(statement: string, written: string): string {
  const name = written.slice(written.lastIndexOf('.') + 1);
  if (declaredTypes.has(name)) return name;
  // For `UPDATE draft … FROM drafts AS draft, rates` this finds `drafts`, under which the types
  // are declared.
  return new RegExp(`\\s(\\w+)\\s+AS\\s+${name}\\b`, 'i').exec(statement)?.[1] ?? name;
}

/**
 * Runs after the upserts: those are a MERGE by now, without RETURNING, and are just trimmed.
 */
export function translateReturningClause(statement: string): string {
  const text = trimStatement(statement);
  const returning = returningList.exec(text);
  const list = returning?.[1];
  if (!list) return text;

  const body = text.slice(0, returning.index);
  for (const { write, outputBefore, rowSet } of returningForms) {
    const written = write.exec(body)?.[1];
    const place = outputBefore.exec(body)?.index;
    if (written === undefined || place === undefined) continue;
    const captured = `${body.slice(0, place)} ${outputClause(list, rowSet)}${body.slice(place)};`;
    return wrapTriggerSafeOutput(findTableName(body, written), returningColumnNames(list), captured);
  }
  return text;
}
