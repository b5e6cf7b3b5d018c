import { describe, expect, test } from 'vitest';
import { SqlError } from '../types.ts';
import { parseBatch } from './parse.ts';

const accepted: [text: string, kinds: string][] = [
  ['SELECT 1; /* a /* nested */ note */ SELECT 2 -- end', 'select select'],
  ['SELECT a FROM t WHERE (((a)) = 1) AND (a) + (1) > 2 AND NOT (b IS NULL OR b IN (1, 2))', 'select'],
  ['SELECT a FROM t UPDATE t SET a = 1 DELETE t', 'select update delete'],
  ['WITH n AS (SELECT a FROM t) UPDATE n SET a = 1', 'update'],
  ['IF 1 = 1 SELECT 1; ELSE SELECT 2', 'if'],
  ['INSERT t (a) OUTPUT INSERTED.a INTO @t (a) VALUES (DEFAULT), (2)', 'insert'],
  ["DECLARE @r INT; EXEC @r = sp_getapplock @Resource = N'a', @LockTimeout = -1", 'declare exec-procedure'],
  ['MERGE t USING (SELECT 1 AS a) AS s ON t.a = s.a WHEN MATCHED THEN UPDATE SET a = 2;', 'merge'],
  ['CREATE TRIGGER r ON t AFTER INSERT, DELETE AS SET NOCOUNT ON; UPDATE t SET a = 1', 'create-trigger'],
  ['set ansi_nulls, ansi_padding on set language us_english', 'set-option set-option'],
];

test.each(accepted)('accepts %s', (text, kinds) => {
  expect(
    parseBatch(text)
      .statements.map((statement) => statement.kind)
      .join(' '),
  ).toBe(kinds);
});

const refused: [text: string, number: number, part: string][] = [
  ['SELECT 1 +', 102, "near '+'"],
  ['SELECT a FROM t\nWHERE a', 4145, "near 'a'"],
  ['SELECT a FROM t ORDER BY due > paid', 102, "near '>'"],
  ['SELECT (a > 1) FROM t', 102, "near '>'"],
  ['SELECT * FROM (SELECT 1 AS a)', 102, "near ')'"],
  ['SELECT a FROM t LIMIT 5', 102, "near '5'"],
  ["SELECT 'نقدي'", 102, "Write N'نقدي'"],
  ["SELECT N'open", 105, 'Unclosed quotation mark'],
  ['CREATE TABLE t (order INT)', 156, "keyword 'order'"],
  ['CREATE PROCEDURE p AS SELECT 1', 156, "keyword 'PROCEDURE'"],
  ['BEGIN TRAN', 156, "keyword 'TRAN'"],
  ['SELECT 1 WITH n AS (SELECT 1 AS a) SELECT a FROM n', 319, 'semicolon'],
  ['SET NOCOUNT ON; CREATE VIEW v AS SELECT 1 AS a', 111, 'CREATE VIEW'],
  ['IF 1 = 1 CREATE VIEW v AS SELECT 1 AS a', 156, "keyword 'VIEW'"],
  ['DELETE FROM t FROM t WHERE a = 1 OUTPUT DELETED.a', 102, "near 'OUTPUT'"],
  ["EXEC(N'SELECT ' + CAST(1 AS NVARCHAR(5)))", 102, "near 'CAST'"],
  ['SELECT CAST(a AS VARCHAR(20)) FROM t', 102, 'Write NVARCHAR'],
  ['SELECT CAST(a AS MONEY) FROM t', 243, 'MONEY'],
  [`SELECT ${'('.repeat(50_000)}`, 191, 'nested too deeply'],
  ['INSERT t VALUES (1, 2), (3)', 10709, 'must be the same'],
  ['SELECT a FROM (VALUES (1), (2, 3)) AS v (a)', 10709, 'must be the same'],
  [`INSERT t VALUES ${Array(1001).fill('(1)').join()}`, 10738, 'maximum allowed number of 1000'],
];

test.each(refused)('refuses %.60s', (text, number, part) => {
  expect(() => parseBatch(text)).toThrow(expect.objectContaining({ number }));
  expect(() => parseBatch(text)).toThrow(part);
});

describe('a refusal', () => {
  const refusalOf = (text: string): SqlError => {
    try {
      parseBatch(text);
    } catch (error) {
      if (error instanceof SqlError) return error;
    }
    throw new Error('accepted');
  };

  test('names the line', () => {
    expect(refusalOf('SELECT 1\n\nSELECT FROM t').line).toBe(3);
  });

  test('never repeats a text, which may be a password', () => {
    expect(refusalOf("CREATE LOGIN a WITH PASSWORD = N'secret' b").message).not.toContain('secret');
  });
});
