/** Schema statements of the dialect, which may run again over a database that already has them. */
import { translateCommonPostgresSyntax } from './common-syntax.ts';
import { trimStatement } from './text.ts';

/**
 * A query that is valid but yields no rows, so whoever runs the translation still has a statement
 * to run where SQL Server gets nothing to do.
 */
const NO_OPERATION = 'SELECT 1 WHERE 1 = 0';

const columnTypes: Readonly<Record<string, string>> = {
  BIGSERIAL: 'BIGINT IDENTITY(1,1)',
  SERIAL: 'INT IDENTITY(1,1)',
  TIMESTAMPTZ: 'DATETIMEOFFSET',
  BOOLEAN: 'BIT',
  JSONB: 'NVARCHAR(MAX)',
  TEXT: 'NVARCHAR(255)',
  INTEGER: 'INT',
};

/**
 * The word boundaries keep SERIAL from matching inside BIGSERIAL and TEXT inside a longer column
 * name. Matching ignores case, which is why the lookup below turns the word into capitals first.
 */
const typeWords = new RegExp(`\\b(?:${Object.keys(columnTypes).join('|')})\\b`, 'gi');

export function translateSqlServerColumnDefinition(definition: string): string {
  return translateCommonPostgresSyntax(definition)
    .replace(typeWords, (word) => columnTypes[word.toUpperCase()] ?? word)
    .replace(/\bON\s+DELETE\s+RESTRICT\b/gi, 'ON DELETE NO ACTION');
}

/**
 * The closing parenthesis must be the last character, so the text has to be trimmed of its
 * semicolon before this is tried. The greedy middle part keeps inner pairs such as NUMERIC(18,2)
 * whole.
 */
const createTable = /^CREATE TABLE IF NOT EXISTS\s+([a-z_]\w*)\s*\(([^]*)\)$/i;
const addColumn =
  /^ALTER TABLE(?: IF EXISTS)?\s+([a-z_]\w*)\s+ADD COLUMN IF NOT EXISTS\s+([a-z_]\w*)\s+([^]+)$/i;
const setColumnDefault = /^ALTER TABLE\s+[a-z_]\w*\s+ALTER COLUMN\s+[a-z_]\w*\s+SET DEFAULT/i;
const createIndex =
  /^CREATE\s+(UNIQUE\s+)?INDEX IF NOT EXISTS\s+([a-z_]\w*)\s+ON\s+([a-z_]\w*)\s*\(([^]+)\)([^]*)$/i;
const expressionKey = /\b(?:LOWER|UPPER|BTRIM|TRIM)\s*\(/i;

/**
 * Tries one shape after the other on the trimmed text. SQL Server's CREATE TABLE, ADD and CREATE
 * INDEX have no IF NOT EXISTS, so each guard becomes a question to the catalog.
 */
export function translatePostgresDdl(statement: string): string {
  const text = trimStatement(statement);
  if (!/^(?:CREATE|ALTER)\b/i.test(text)) return text;

  const table = createTable.exec(text);
  if (table) {
    const [, name, columns = ''] = table;
    return [
      `IF OBJECT_ID(N'dbo.${name}', N'U') IS NULL`,
      'BEGIN',
      `  CREATE TABLE [${name}] (${translateSqlServerColumnDefinition(columns)})`,
      'END',
    ].join('\n');
  }

  const column = addColumn.exec(text);
  if (column) {
    const [, tableName, name, definition = ''] = column;
    return [
      `IF OBJECT_ID(N'dbo.${tableName}', N'U') IS NOT NULL AND COL_LENGTH(N'dbo.${tableName}', N'${name}') IS NULL`,
      `  ALTER TABLE [${tableName}] ADD [${name}] ${translateSqlServerColumnDefinition(definition)}`,
    ].join('\n');
  }

  if (setColumnDefault.test(text)) return NO_OPERATION;

  const index = createIndex.exec(text);
  if (index) {
    // The first group keeps its trailing blank, so "UNIQUE " and an absent word both fit straight
    // before INDEX.
    const [, unique = '', name, tableName, keys = '', rest = ''] = index;
    // SQL Server indexes columns, not expressions, so an index on LOWER(name) is left out.
    if (expressionKey.test(keys)) return NO_OPERATION;
    return [
      `IF NOT EXISTS (SELECT 1 FROM sys.indexes WHERE name = N'${name}' AND object_id = OBJECT_ID(N'dbo.${tableName}'))`,
      `  CREATE ${unique}INDEX [${name}] ON [${tableName}] (${keys})${rest}`,
    ].join('\n');
  }

  // A CREATE or ALTER of another shape goes on with its column types untranslated.
  return text;
}
