/** INSERT, UPDATE, DELETE and MERGE. */
import type {
  Assignment,
  CommonTable,
  Delete,
  Expression,
  Insert,
  Merge,
  OutputClause,
  Update,
} from './nodes.ts';
import { parseCondition, parseWholeValue } from './parse-expression.ts';
import {
  parseAlias,
  parseFrom,
  parseHints,
  parseItem,
  parseQuery,
  parseRows,
  parseTop,
  parseWhere,
} from './parse-query.ts';
import type { Reader } from './reader.ts';

/**
 * Null means no OUTPUT at all, while `into: null` means that the rows go back to the client and
 * not into a table.
 */
function parseOutput(reader: Reader): OutputClause | null {
  const at = reader.at;
  if (!reader.accept('OUTPUT')) return null;
  const items = reader.list(() => parseItem(reader));
  if (!reader.accept('INTO')) return { at, items, into: null };
  const target = reader.objectName();
  const columns = reader.sees('(') ? reader.group(() => reader.name()) : null;
  return { at, items, into: { target, columns } };
}

/**
 * The string 'default' stands for the keyword, so it cannot be mistaken for an expression.
 * parseAssignments marks the same keyword with null.
 */
function parseValueOrDefault(reader: Reader): Expression | 'default' {
  return reader.accept('DEFAULT') ? 'default' : parseWholeValue(reader);
}

function parseAssignments(reader: Reader): Assignment[] {
  reader.expect('SET');
  return reader.list(() => {
    const at = reader.at;
    // The column is kept as its parts: `t.a = 1` gives ['t', 'a'], and `a = 1` gives ['a'].
    const column = [reader.name()];
    while (reader.accept('.')) column.push(reader.name());
    reader.expect('=');
    return { at, column, value: reader.accept('DEFAULT') ? null : parseWholeValue(reader) };
  });
}

// ── statements ───────────────────────────────────────────────────────────────────────────────────────────────

export function parseInsert(reader: Reader, withTables: CommonTable[]): Insert {
  const at = reader.at;
  reader.expect('INSERT');
  reader.accept('INTO');
  const target = reader.objectName();
  const hints = reader.sees('WITH') ? parseHints(reader) : [];
  // TABLOCK is the one hint accepted on the target of an INSERT; another one beside it refuses the
  // statement.
  if (hints.length > 0 && !hints.every((hint) => hint === 'tablock')) reader.refuse();
  // An opening parenthesis may begin the column list or a query. If SELECT follows it, it is left
  // for parseInsertSource, so INSERT t (SELECT 1) has null columns.
  const columns = reader.sees('(') && !reader.sees('(', 'SELECT') ? reader.group(() => reader.name()) : null;
  const output = parseOutput(reader);
  // The source comes last in the text, after OUTPUT, and is read while this object is built.
  return { kind: 'insert', at, with: withTables, target, columns, output, source: parseInsertSource(reader) };
}

function parseInsertSource(reader: Reader): Insert['source'] {
  if (reader.accept('DEFAULT', 'VALUES')) return { kind: 'default-values' };
  if (reader.accept('VALUES')) {
    const at = reader.at;
    const rows = parseRows(reader, () => parseValueOrDefault(reader));
    // The limit belongs to INSERT and so is tested here and not in parseRows: 1000 rows pass, 1001
    // fail. The position kept is that of the first row.
    if (rows.length > 1000) {
      reader.fail(
        10738,
        'The number of row value expressions in the INSERT statement exceeds the maximum allowed number of 1000 row values.',
        at,
      );
    }
    return { kind: 'values', rows };
  }
  // A parenthesis is let through as well, because the query may be wrapped in one.
  if (!reader.sees('SELECT') && !reader.sees('(')) reader.refuse();
  return { kind: 'query', query: parseQuery(reader) };
}

export function parseUpdate(reader: Reader, withTables: CommonTable[]): Update {
  const at = reader.at;
  reader.expect('UPDATE');
  const top = parseTop(reader);
  const target = reader.objectName();
  parseHints(reader);
  const set = parseAssignments(reader);
  // OUTPUT has a fixed place between SET and FROM. Written after WHERE, it is not picked up here
  // and stays in the reader.
  const output = parseOutput(reader);
  const from = reader.accept('FROM') ? parseFrom(reader) : [];
  const where = parseWhere(reader);
  return { kind: 'update', at, with: withTables, target, top, set, output, from, where };
}

export function parseDelete(reader: Reader, withTables: CommonTable[]): Delete {
  const at = reader.at;
  reader.expect('DELETE');
  const top = parseTop(reader);
  // The first FROM is optional and merely introduces the target. A second one lists the tables to
  // join, so in DELETE FROM t FROM u the target is t and u is a source.
  reader.accept('FROM');
  const target = reader.objectName();
  parseHints(reader);
  const output = parseOutput(reader);
  const from = reader.accept('FROM') ? parseFrom(reader) : [];
  const where = parseWhere(reader);
  return { kind: 'delete', at, with: withTables, target, top, output, from, where };
}

// ── MERGE ────────────────────────────────────────────────────────────────────────────────────────────────────

export function parseMerge(reader: Reader): Merge {
  const at = reader.at;
  reader.expect('MERGE');
  reader.accept('INTO');
  const target = reader.objectName();
  const hints = parseHints(reader);
  const alias = parseAlias(reader);
  reader.expect('USING');
  // parseFrom reads a whole list, but MERGE takes a single source, so a second entry after a comma
  // is refused.
  const [source, another] = parseFrom(reader);
  if (another !== undefined) reader.refuse();
  reader.expect('ON');
  const on = parseCondition(reader);

  let whenMatched: Merge['whenMatched'] = null;
  let whenNotMatched: Merge['whenNotMatched'] = null;
  while (reader.sees('WHEN')) {
    // The two clauses may come in either order, once each. A second WHEN MATCHED falls through to
    // parseWhenNotMatched, which refuses it for want of NOT, or to the refusal below when both are
    // filled.
    if (reader.sees('WHEN', 'MATCHED') && whenMatched === null) whenMatched = parseWhenMatched(reader);
    else if (whenNotMatched === null) whenNotMatched = parseWhenNotMatched(reader);
    else reader.refuse();
  }
  if (whenMatched === null && whenNotMatched === null) reader.refuse();
  const output = parseOutput(reader);
  // The semicolon is looked at and left in place; the node just records whether MERGE was closed
  // by one.
  const terminated = reader.sees(';');
  return {
    kind: 'merge',
    at,
    target,
    alias,
    hints,
    source: source!,
    on,
    whenMatched,
    whenNotMatched,
    output,
    terminated,
  };
}

function parseWhenMatched(reader: Reader): NonNullable<Merge['whenMatched']> {
  reader.expect('WHEN', 'MATCHED');
  const condition = reader.accept('AND') ? parseCondition(reader) : null;
  // UPDATE is the one action accepted for matched rows.
  reader.expect('THEN', 'UPDATE');
  return { condition, set: parseAssignments(reader) };
}

function parseWhenNotMatched(reader: Reader): NonNullable<Merge['whenNotMatched']> {
  reader.expect('WHEN', 'NOT', 'MATCHED');
  // BY TARGET says the same as leaving it out, so nothing is stored; BY SOURCE is refused here.
  if (reader.accept('BY')) reader.expect('TARGET');
  const condition = reader.accept('AND') ? parseCondition(reader) : null;
  reader.expect('THEN', 'INSERT');
  const columns = reader.sees('(') ? reader.group(() => reader.name()) : null;
  reader.expect('VALUES');
  // One row of values, not a list of rows as in INSERT, and DEFAULT may stand for any of them.
  return { condition, columns, values: reader.group(() => parseValueOrDefault(reader)) };
}
