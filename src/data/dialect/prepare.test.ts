/*
 * Pins the exact T-SQL that `prepareSqlServerStatement` makes of statements in the dialect,
 * without a server. Pairs of dialect and native text feed one shared test that compares whole
 * strings, so spaces and line breaks in the expected text count. Further tests cover the
 * statements that must be refused, the order and names of bound values, and the helpers that split
 * lists and quote names. Column types declared in one test stay in a map of the module, so later
 * tests in this file would see them, too.
 */
import { describe, expect, test } from 'vitest';
import { assertNativeSqlServerStatement, prepareSqlServerStatement } from './prepare.ts';
import { declareColumnTypes } from './returned-rows.ts';
import { quoteSqlServerIdentifier, splitSqlList } from './text.ts';

/**
 * Runs the whole chain and records each `input` call in order. The third argument, the type from a
 * cast such as `$2::date`, is dropped here, so these tests don't check it.
 */
function prepare(statement: string, values: unknown[] = []) {
  const parameters: [string, unknown][] = [];
  const text = prepareSqlServerStatement(
    { input: (name, value) => parameters.push([name, value]) },
    statement,
    values,
  );
  return { text, parameters };
}

/**
 * Near misses count as much as hits. `COUNT(*)::int` becomes a CAST, but
 * `SUM(quantity_delta)::numeric` just loses its cast, as a CAST to numeric would cut the decimals.
 * `a||b` stays, because the rule for joining texts wants spaces on both sides. Words inside quotes
 * stay, while those in a `--` comment are translated. MERGE keeps its closing semicolon, which
 * T-SQL demands; the plain SELECT loses it.
 */
const expressions: [dialect: string, native: string][] = [
  [
    "SELECT NOW(), CURRENT_DATE, BTRIM(name), TRUE, FALSE, 'sales'::text",
    "SELECT SYSUTCDATETIME(), CAST(SYSUTCDATETIME() AS date), LTRIM(RTRIM(name)), 1, 0, N'sales'",
  ],
  ['SELECT COUNT(*)::int AS count', 'SELECT CAST(COUNT(*) AS int) AS count'],
  ['SELECT SUM(quantity_delta)::numeric', 'SELECT SUM(quantity_delta)'],
  ['SELECT COALESCE(MAX(id), 0)::bigint, (a + b)::numeric', 'SELECT COALESCE(MAX(id), 0), (a + b)'],
  ["SELECT code || ' - ' || name, a||b", "SELECT code + ' - ' + name, a||b"],
  [
    "SELECT 1.50::numeric, -1::int, NULL::text, '{}'::jsonb",
    "SELECT 1.50, -1, CAST(NULL AS nvarchar(255)), N'{}'",
  ],
  ["SELECT N'نقدي'::text", "SELECT N'نقدي'"],
  [
    `SELECT TRUE AS "is TRUE", N'true || x' || 'it''s now() LIMIT 5' -- isn't TRUE\nFROM cards WHERE TRUE`,
    `SELECT 1 AS "is TRUE", N'true || x' + 'it''s now() LIMIT 5' -- isn't 1\nFROM cards WHERE 1`,
  ],
  ['SELECT entry.entry_date::date', 'SELECT CAST(entry.entry_date AS date)'],
  [
    "SELECT id FROM cards WHERE name ILIKE N'%a%' LIMIT 1;",
    "SELECT TOP (1) id FROM cards WHERE name LIKE N'%a%'",
  ],
  [
    'UPDATE cards card SET parent_id = parent.id FROM cards parent WHERE card.parent_name = parent.name',
    'UPDATE card SET parent_id = parent.id FROM cards AS card, cards parent WHERE card.parent_name = parent.name',
  ],
  [' SELECT TOP (1) * FROM [cards] ; ', 'SELECT TOP (1) * FROM [cards]'],
  ['SELECT pg_advisory_lock(1)', 'SELECT pg_advisory_lock(1)'],
  [
    'MERGE INTO t AS a USING (SELECT 1 AS id) AS b ON a.id = b.id WHEN MATCHED THEN UPDATE SET n = 1;',
    'MERGE INTO t AS a USING (SELECT 1 AS id) AS b ON a.id = b.id WHEN MATCHED THEN UPDATE SET n = 1;',
  ],
];

/**
 * The guards let a statement run again on a database that already has the table, column or index;
 * adding a column also does nothing where the table is absent. `SELECT 1 WHERE 1 = 0` takes the
 * place of a statement that is skipped, here a changed default and an index on an expression: it
 * runs, answers no rows and changes nothing.
 */
const schemaStatements: [dialect: string, native: string][] = [
  [
    `CREATE TABLE IF NOT EXISTS example_records (
       id BIGSERIAL PRIMARY KEY, name TEXT NOT NULL,
       parent_id BIGINT REFERENCES example_records(id) ON DELETE RESTRICT,
       is_active BOOLEAN NOT NULL DEFAULT TRUE, extra JSONB NOT NULL DEFAULT '{}'::jsonb,
       created_at TIMESTAMPTZ NOT NULL DEFAULT NOW()
     );`,
    `IF OBJECT_ID(N'dbo.example_records', N'U') IS NULL
BEGIN
  CREATE TABLE [example_records] (
       id BIGINT IDENTITY(1,1) PRIMARY KEY, name NVARCHAR(255) NOT NULL,
       parent_id BIGINT REFERENCES example_records(id) ON DELETE NO ACTION,
       is_active BIT NOT NULL DEFAULT 1, extra NVARCHAR(MAX) NOT NULL DEFAULT N'{}',
       created_at DATETIMEOFFSET NOT NULL DEFAULT SYSUTCDATETIME()
     )
END`,
  ],
  [
    'ALTER TABLE lines ADD COLUMN IF NOT EXISTS account_id BIGINT REFERENCES account_cards(id) ON DELETE RESTRICT',
    `IF OBJECT_ID(N'dbo.lines', N'U') IS NOT NULL AND COL_LENGTH(N'dbo.lines', N'account_id') IS NULL
  ALTER TABLE [lines] ADD [account_id] BIGINT REFERENCES account_cards(id) ON DELETE NO ACTION`,
  ],
  ['ALTER TABLE example_records ALTER COLUMN notes SET DEFAULT 5', 'SELECT 1 WHERE 1 = 0'],
  [
    'CREATE UNIQUE INDEX IF NOT EXISTS name_idx ON example_records (name) WHERE is_active = TRUE',
    `IF NOT EXISTS (SELECT 1 FROM sys.indexes WHERE name = N'name_idx' AND object_id = OBJECT_ID(N'dbo.example_records'))
  CREATE UNIQUE INDEX [name_idx] ON [example_records] (name) WHERE is_active = 1`,
  ],
  ['CREATE UNIQUE INDEX IF NOT EXISTS n ON records (UPPER(BTRIM(name)))', 'SELECT 1 WHERE 1 = 0'],
];

/**
 * The types in the variable come from the column names: `is_open` gives BIT, `entry_date` DATE,
 * and `document_id` a text in spite of its ending. DELETE answers from DELETED, the other writes
 * from INSERTED. The upsert with RETURNING ends without a semicolon, because the RETURNING step
 * runs after it and trims the finished text. `ON CONFLICT (A)` finds the column `a` regardless of
 * case, but keeps the case it was written in.
 */
const writes: [dialect: string, native: string][] = [
  [
    'INSERT INTO cards (name) VALUES (UPPER($1)) RETURNING id, name',
    `DECLARE @morvane_dml_output TABLE ([id] BIGINT, [name] NVARCHAR(MAX));
INSERT INTO cards (name) OUTPUT INSERTED.id, INSERTED.name INTO @morvane_dml_output ([id], [name]) VALUES (UPPER(@morvane_1));
SELECT [id], [name] FROM @morvane_dml_output;`,
  ],
  [
    'DELETE FROM cards WHERE id=$1 RETURNING cards.document_id, is_open, entry_date, updated_at, total, revision',
    `DECLARE @morvane_dml_output TABLE ([document_id] NVARCHAR(MAX), [is_open] BIT, [entry_date] DATE, [updated_at] DATETIMEOFFSET, [total] DECIMAL(38, 10), [revision] INT);
DELETE FROM cards OUTPUT DELETED.document_id, DELETED.is_open, DELETED.entry_date, DELETED.updated_at, DELETED.total, DELETED.revision INTO @morvane_dml_output ([document_id], [is_open], [entry_date], [updated_at], [total], [revision]) WHERE id=@morvane_1;
SELECT [document_id], [is_open], [entry_date], [updated_at], [total], [revision] FROM @morvane_dml_output;`,
  ],
  [
    'UPDATE cards SET name = $1 WHERE id = $2 RETURNING id;',
    `DECLARE @morvane_dml_output TABLE ([id] BIGINT);
UPDATE cards SET name = @morvane_1 OUTPUT INSERTED.id INTO @morvane_dml_output ([id]) WHERE id = @morvane_2;
SELECT [id] FROM @morvane_dml_output;`,
  ],
  [
    `INSERT INTO app_settings (setting_key, setting_value, updated_at) VALUES ($1, $2::jsonb, NOW())
     ON CONFLICT (setting_key) DO UPDATE SET setting_value = EXCLUDED.setting_value, updated_at = NOW()
     RETURNING setting_value`,
    `DECLARE @morvane_dml_output TABLE ([setting_value] NVARCHAR(MAX));
MERGE INTO [app_settings] WITH (HOLDLOCK) AS target
USING (SELECT @morvane_1 AS [setting_key], @morvane_2 AS [setting_value], SYSUTCDATETIME() AS [updated_at]) AS source
ON target.[setting_key] = source.[setting_key]
WHEN MATCHED THEN UPDATE SET target.[setting_value] = source.[setting_value], target.[updated_at] = SYSUTCDATETIME()
WHEN NOT MATCHED THEN INSERT ([setting_key], [setting_value], [updated_at]) VALUES (source.[setting_key], source.[setting_value], source.[updated_at])
OUTPUT INSERTED.setting_value INTO @morvane_dml_output ([setting_value]);
SELECT [setting_value] FROM @morvane_dml_output`,
  ],
  [
    'INSERT INTO t (a, b) VALUES (1, COALESCE($1, 2)) ON CONFLICT (A) DO UPDATE SET b = EXCLUDED.b',
    `MERGE INTO [t] WITH (HOLDLOCK) AS target
USING (SELECT 1 AS [a], COALESCE(@morvane_1, 2) AS [b]) AS source
ON target.[A] = source.[A]
WHEN MATCHED THEN UPDATE SET target.[b] = source.[b]
WHEN NOT MATCHED THEN INSERT ([a], [b]) VALUES (source.[a], source.[b]);`,
  ],
];

describe('a statement of the dialect becomes T-SQL', () => {
  test.each([...expressions, ...schemaStatements, ...writes])('%s', (dialect, native) => {
    // No values are passed, so placeholders are bound to null; just the text is compared.
    expect(prepare(dialect).text).toBe(native);
  });
});

test('what RETURNING answers has the types of the table, where its name says otherwise', () => {
  // `pattern_id` and `quantity` take the declared type, since their names suggest BIGINT and
  // NVARCHAR(MAX). `rate` keeps the guessed DECIMAL(38, 10), because NUMERIC(24, 10) is of the
  // same kind and the guess is wider. `unknown_id` isn't declared, so its name decides.
  declareColumnTypes('drafts', [
    ['id', 'BIGINT'],
    ['pattern_id', 'NVARCHAR(255)'],
    ['rate', 'NUMERIC(24, 10)'],
    ['quantity', 'NUMERIC(24, 6)'],
  ]);
  const list = 'RETURNING id, pattern_id, rate, quantity, unknown_id';
  const types =
    '([id] BIGINT, [pattern_id] NVARCHAR(255), [rate] DECIMAL(38, 10), [quantity] NUMERIC(24, 6), [unknown_id] BIGINT)';
  // Four ways to the same table name: as written, after cutting `dbo.`, from the alias `draft`
  // back to `drafts`, and through the upsert, which reads the name itself.
  for (const write of [
    `INSERT INTO drafts (rate) VALUES (1) ${list}`,
    `DELETE FROM dbo.drafts WHERE id = 1 ${list}`,
    `UPDATE drafts draft SET rate = 1 FROM rates WHERE rates.id = 1 ${list}`,
    `INSERT INTO drafts (id) VALUES (1) ON CONFLICT (id) DO UPDATE SET rate = 1 ${list}`,
  ]) {
    expect(prepare(write).text).toContain(`@morvane_dml_output TABLE ${types};`);
  }
});

/**
 * Each of these slips past the translating rules and must be stopped by the final check. `NULL`
 * has a rule for `::text` but not for `::numeric`, and LIMIT is translated at the very end of a
 * statement, not in a subquery. The first upsert names a conflict column that isn't inserted, the
 * second has two columns for one value. `INSERT … SELECT` has no VALUES before which OUTPUT could
 * go.
 */
const refused: [statement: string, pattern: string][] = [
  ['SELECT NULL::numeric', '/::[a-z_]/i'],
  ['SELECT (a + b)::int', '/::[a-z_]/i'],
  ["SELECT 'it''s'::text", '/::[a-z_]/i'],
  ['SELECT NOW ()', '/\\bNOW\\s*\\(/i'],
  ['CREATE  TABLE IF NOT EXISTS t (id INT)', '/\\bCREATE\\s+TABLE\\s+IF\\s+NOT\\s+EXISTS\\b/i'],
  ['INSERT INTO t (a) VALUES (1) ON CONFLICT (b) DO UPDATE SET a = 2', '/\\bON\\s+CONFLICT\\b/i'],
  ['INSERT INTO t (a, b) VALUES (1) ON CONFLICT (a) DO UPDATE SET a = 2', '/\\bON\\s+CONFLICT\\b/i'],
  ['INSERT INTO t (a) SELECT 1 RETURNING id', '/\\bRETURNING\\b/i'],
  ['SELECT * FROM (SELECT id FROM t LIMIT 1) AS first', '/\\bLIMIT\\s+\\d+\\b/i'],
  ['SELECT COUNT(*) FILTER (WHERE a)', '/\\bFILTER\\s*\\(/i'],
];

test.each(refused)('%s is refused before it reaches the server', (statement, pattern) => {
  // The pattern is printed as a RegExp, so its slashes and flags belong to the expected message.
  // When several patterns fit, the first in the list of leftovers is named.
  const message = `PostgreSQL-only SQL reached the SQL Server boundary: ${pattern}`;
  expect(() => prepare(statement)).toThrow(message);
});

test('the refusal carries the text; native text passes unchanged', () => {
  const refusal = expect.objectContaining({ failedSql: 'SELECT * FROM cards LIMIT 1' }) as Error;
  // Called directly, because the full chain would turn this LIMIT into TOP (1) before the check.
  expect(() => assertNativeSqlServerStatement('SELECT * FROM cards LIMIT 1')).toThrow(refusal);
  expect(assertNativeSqlServerStatement('SELECT TOP (1) * FROM cards')).toBe('SELECT TOP (1) * FROM cards');
});

describe('values', () => {
  // Lists are bound in a first pass over the text and single values in a second, so `morvane_3_0`
  // comes before `morvane_2`. A placeholder used twice is declared once, and one without a value,
  // like `$3` in the second case, becomes null. The value '$1' goes to the parameter and not into
  // the text, so it isn't taken for a placeholder. An empty list turns into a subquery without
  // rows, since `IN ()` isn't valid T-SQL.
  const cases: { statement: string; values: unknown[]; text: string; parameters: [string, unknown][] }[] = [
    {
      statement: 'UPDATE cards SET name=$2 WHERE id=$1 OR name = ANY($3::TEXT[])',
      values: [8, 'new', ['old']],
      text: 'UPDATE cards SET name=@morvane_2 WHERE id=@morvane_1 OR name IN (@morvane_3_0)',
      parameters: [
        ['morvane_3_0', 'old'],
        ['morvane_2', 'new'],
        ['morvane_1', 8],
      ],
    },
    {
      statement: 'SELECT a = ANY($1::bigint[]), b = ANY($1::bigint[]), $2::date, $2, $3',
      values: [[5, 6], '$1'],
      text: 'SELECT a IN (@morvane_1_0, @morvane_1_1), b IN (@morvane_1_0, @morvane_1_1), @morvane_2, @morvane_2, @morvane_3',
      parameters: [
        ['morvane_1_0', 5],
        ['morvane_1_1', 6],
        ['morvane_2', '$1'],
        ['morvane_3', null],
      ],
    },
    {
      statement: "SELECT id FROM OPENJSON($1) WITH (id BIGINT '$', day DATE '$.\"1\"') WHERE id > $2",
      values: ['[5]', 4],
      text: "SELECT id FROM OPENJSON(@morvane_1) WITH (id BIGINT '$', day DATE '$.\"1\"') WHERE id > @morvane_2",
      parameters: [
        ['morvane_1', '[5]'],
        ['morvane_2', 4],
      ],
    },
    {
      statement: "SELECT N'$1 for true'::text, $1",
      values: [8],
      text: "SELECT N'$1 for true', @morvane_1",
      parameters: [['morvane_1', 8]],
    },
    {
      statement: 'SELECT id FROM t WHERE id = ANY($1::bigint[])',
      values: [[]],
      text: 'SELECT id FROM t WHERE id IN (SELECT NULL WHERE 1 = 0)',
      parameters: [],
    },
  ];
  test.each(cases)('$statement', ({ statement, values, text, parameters }) => {
    expect(prepare(statement, values)).toEqual({ text, parameters });
  });
});

test('lists split outside parentheses and quotes only', () => {
  // The `)` inside 'x)' doesn't close `f(`, a doubled quote doesn't end its text, and the empty
  // item between two commas is dropped.
  expect(splitSqlList(`a, f(b, 'x)'), 'it''s, so', "c,d", , e)`)).toEqual([
    'a',
    "f(b, 'x)')",
    "'it''s, so'",
    '"c,d"',
    'e)',
  ]);
});

test('a quoted name cannot end early', () => {
  // A `]` inside the name is doubled; outer spaces are trimmed first, so a name of spaces counts
  // as missing.
  expect(quoteSqlServerIdentifier(' a]b ')).toBe('[a]]b]');
  expect(() => quoteSqlServerIdentifier(' ')).toThrow('SQL Server identifier is required');
});
