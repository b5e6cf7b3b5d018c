/** Turns the text of a batch into its tree. What no rule here knows is refused with its text and line. */
import type { Batch, FlowStatement, ObjectName, Statement } from './nodes.ts';
import { parseCondition, parseExpression, parseWholeValue } from './parse-expression.ts';
import { parseQuery, parseWith } from './parse-query.ts';
import { parseModule, parseSchema, parseTableParts, seesModule } from './parse-schema.ts';
import { parseServer } from './parse-server.ts';
import { parseType } from './parse-type.ts';
import { parseDelete, parseInsert, parseMerge, parseUpdate } from './parse-writing.ts';
import { Reader } from './reader.ts';

/**
 * One Reader, with a single moving position, is handed from rule to rule. A rule looks at the next
 * tokens, takes what belongs to it and returns a plain node that carries its place in the text.
 * parseStatement chooses by the first word, and IF, BEGIN blocks and the statement list call back
 * into it, so nesting in the text becomes nesting on the call stack. Queries, writes, schema and
 * server statements go to imported rules, which reach parseQuery and parseStatement again through
 * the Reader. A refusal is thrown, so a batch gives a whole tree or none.
 */
export function parseBatch(text: string): Batch {
  // The text is cut into tokens here, outside the try, so only a RangeError from the parsing
  // itself becomes error 191.
  const reader = new Reader(text, { query: parseQuery, statement: parseStatement });
  try {
    return parseWhole(reader);
  } catch (error) {
    // JavaScript throws a RangeError when the call stack is full, which is how too deep nesting
    // shows itself. Refusals are SqlErrors and pass on unchanged.
    if (!(error instanceof RangeError)) throw error;
    // The position still stands where the descent broke off, so the error points there.
    return reader.fail(
      191,
      'Some part of your SQL statement is nested too deeply. Rewrite the query or break it up into smaller queries.',
    );
  }
}

function parseWhole(reader: Reader): Batch {
  const { text } = reader;
  // Empty statements are skipped first, so a module after them still counts as the first
  // statement.
  while (reader.accept(';'));
  if (seesModule(reader) !== null) return { text, statements: [parseModule(reader)] };
  // The last token is the end, and take() never moves past it, so this test is sure to see it.
  return { text, statements: parseStatements(reader, () => reader.next.kind === 'end') };
}

/** Statements with or without semicolons between them. */
function parseStatements(reader: Reader, ends: () => boolean): Statement[] {
  const statements: Statement[] = [];
  // Nothing stands before the first statement of a list, so WITH may open a batch or a block
  // without a semicolon.
  let parted = true;
  while (!ends()) {
    if (reader.accept(';')) {
      parted = true;
      continue;
    }
    // Only a semicolon sets `parted` again, so a WITH right after the END of a block is refused
    // too.
    if (reader.sees('WITH') && !parted) {
      reader.fail(
        319,
        "Incorrect syntax near the keyword 'with'. If this statement is a common table expression, " +
          'an xmlnamespaces clause or a change tracking context clause, the previous statement must be ' +
          'terminated with a semicolon.',
      );
    }
    // parseWhole has already dealt with a module at the start of the batch. One seen here comes
    // later or stands inside a block.
    const word = seesModule(reader);
    if (word !== null) {
      const name = `${reader.next.word} ${word}`;
      reader.fail(111, `'${name}' must be the first statement in a query batch.`);
    }
    statements.push(parseStatement(reader));
    parted = false;
  }
  return statements;
}

function parseStatement(reader: Reader): Statement {
  const at = reader.at;
  switch (reader.next.word) {
    case 'SELECT':
    case '(':
      return { kind: 'select', at, query: parseQuery(reader) };
    case 'WITH':
      return parseAfterWith(reader);
    case 'INSERT':
      // The empty list means that no common tables came before; parseAfterWith calls the same rule
      // with those it has read.
      return parseInsert(reader, []);
    case 'UPDATE':
      return parseUpdate(reader, []);
    case 'DELETE':
      return parseDelete(reader, []);
    case 'MERGE':
      return parseMerge(reader);
    case 'DECLARE':
      return parseDeclare(reader);
    case 'SET':
      return parseSet(reader);
    case 'IF':
      return parseIf(reader);
    case 'BEGIN':
      return parseBlock(reader);
    case 'PRINT':
      reader.take();
      return { kind: 'print', at, value: parseExpression(reader) };
    case 'EXEC':
    case 'EXECUTE':
      return parseExec(reader);
    case 'COMMIT':
    case 'ROLLBACK':
    case 'SAVE':
      return refuseTransaction(reader);
    default:
      // The schema rules are asked first, then the server rules. The refusal is reached only when
      // both give null or undefined.
      return parseSchema(reader) ?? parseServer(reader) ?? reader.refuse(nearestWord(reader));
  }
}

/** For `CREATE PROCEDURE` the second word says what isn't known here. */
function nearestWord(reader: Reader) {
  const second = reader.ahead(1);
  const begins = reader.seesOneOf(['CREATE', 'ALTER', 'DROP', 'BACKUP', 'RESTORE']);
  // A lone `CREATE` has only the end after it, so the error then names CREATE itself.
  return begins && second.kind !== 'end' ? second : reader.next;
}

function refuseTransaction(reader: Reader): never {
  // After `COMMIT` the token blamed is that word; from parseBlock it is the `TRAN` after BEGIN,
  // which has been taken by then.
  return reader.refuse(reader.next, 'Transactions are begun and ended through the driver.');
}

function parseAfterWith(reader: Reader): Statement {
  const at = reader.at;
  const tables = parseWith(reader);
  switch (reader.next.word) {
    case 'INSERT':
      return parseInsert(reader, tables);
    case 'UPDATE':
      return parseUpdate(reader, tables);
    case 'DELETE':
      return parseDelete(reader, tables);
    default:
      // The order matters: `at` comes after the spread, so the query begins at its WITH and not at
      // the SELECT.
      return { kind: 'select', at, query: { ...parseQuery(reader), at, with: tables } };
  }
}

// ── variables and options ────────────────────────────────────────────────────────────────────────────────────

function parseDeclare(reader: Reader): FlowStatement {
  const at = reader.at;
  reader.expect('DECLARE');
  if (
    reader.ahead(1).word === 'TABLE' ||
    (reader.ahead(1).word === 'AS' && reader.ahead(2).word === 'TABLE')
  ) {
    const name = reader.variable();
    reader.accept('AS');
    reader.expect('TABLE');
    return { kind: 'declare-table', at, name, ...parseTableParts(reader) };
  }
  const variables = reader.list(() => {
    const place = reader.at;
    const name = reader.variable();
    reader.accept('AS');
    const type = parseType(reader, 'declaration');
    // Null says that no `=` was written. A written `= NULL` goes through parseWholeValue instead.
    return { at: place, name, type, value: reader.accept('=') ? parseWholeValue(reader) : null };
  });
  return { kind: 'declare', at, variables };
}

/**
 * Options that are only turned ON or OFF. Several may share one value, as in `SET NOCOUNT,
 * XACT_ABORT ON`.
 */
const switches: ReadonlySet<string> = new Set([
  'ANSI_NULLS',
  'ANSI_NULL_DFLT_ON',
  'ANSI_PADDING',
  'ANSI_WARNINGS',
  'ARITHABORT',
  'CONCAT_NULL_YIELDS_NULL',
  'CURSOR_CLOSE_ON_COMMIT',
  'IMPLICIT_TRANSACTIONS',
  'NOCOUNT',
  'NUMERIC_ROUNDABORT',
  'QUOTED_IDENTIFIER',
  'XACT_ABORT',
]);

/** Options that take a value of their own in place of ON or OFF. */
const settings: ReadonlySet<string> = new Set([
  'DATEFIRST',
  'DATEFORMAT',
  'LANGUAGE',
  'LOCK_TIMEOUT',
  'TEXTSIZE',
]);

function parseSet(reader: Reader): FlowStatement {
  const at = reader.at;
  reader.expect('SET');
  if (reader.next.kind === 'variable') {
    const name = reader.variable();
    reader.expect('=');
    return { kind: 'set-variable', at, name, value: parseWholeValue(reader) };
  }
  if (reader.accept('TRANSACTION', 'ISOLATION', 'LEVEL')) {
    // Words are expected one by one, so `READ UNCOMMITTED` is refused at its second word.
    reader.expect('READ', 'COMMITTED');
    return { kind: 'set-option', at, names: ['TRANSACTION ISOLATION LEVEL'], value: 'READ COMMITTED' };
  }
  if (reader.accept('IDENTITY_INSERT')) {
    const table = reader.at;
    // Called only to check the name and move past it. The node keeps the name as it was typed, cut
    // out of the text from `table` on: `dbo.Notes` stays `dbo.Notes`.
    reader.objectName();
    const names = ['IDENTITY_INSERT', reader.written(table)];
    return { kind: 'set-option', at, names, value: parseOnOrOff(reader) };
  }
  if (settings.has(reader.next.word)) {
    const names = [reader.take().word];
    // The minus is a token of its own, so `SET LOCK_TIMEOUT -1` needs wholeNumber to give `-1`; a
    // plain take would stop after the sign.
    const value = reader.sees('-') ? String(reader.wholeNumber()) : reader.take().value.toUpperCase();
    return { kind: 'set-option', at, names, value };
  }
  const names = reader.list(() => {
    const option = reader.next;
    if (option.kind !== 'word') reader.refuse();
    if (!switches.has(option.word)) {
      reader.fail(195, `'${option.value}' is not a recognized SET option.`);
    }
    return reader.take().word;
  });
  return { kind: 'set-option', at, names, value: parseOnOrOff(reader) };
}

function parseOnOrOff(reader: Reader): string {
  if (!reader.seesOneOf(['ON', 'OFF'])) reader.refuse();
  return reader.take().word;
}

// ── flow ─────────────────────────────────────────────────────────────────────────────────────────────────────

function parseIf(reader: Reader): FlowStatement {
  const at = reader.at;
  reader.expect('IF');
  const condition = parseCondition(reader);
  // One statement, not a list: a longer branch needs BEGIN and END.
  const then = parseStatement(reader);
  // An inner IF looks for its ELSE before the outer one does, so an ELSE belongs to the nearest
  // IF.
  const otherwise = acceptElse(reader) ? parseStatement(reader) : null;
  return { kind: 'if', at, condition, then, otherwise };
}

/** One semicolon may stand between the first branch and its ELSE. */
function acceptElse(reader: Reader): boolean {
  // The second accept takes both tokens or neither. A semicolon without ELSE stays for
  // parseStatements, which must see it to allow a WITH next.
  return reader.accept('ELSE') || reader.accept(';', 'ELSE');
}

function parseBlock(reader: Reader): FlowStatement {
  const at = reader.at;
  reader.expect('BEGIN');
  if (reader.seesOneOf(['TRAN', 'TRANSACTION', 'DISTRIBUTED'])) refuseTransaction(reader);
  if (reader.sees('TRY') || reader.sees('CATCH')) reader.refuse();
  const statements = parseStatements(reader, () => reader.sees('END'));
  // Semicolons add no statement, so `BEGIN ; END` is refused like an empty block.
  if (statements.length === 0) reader.refuse();
  reader.expect('END');
  return { kind: 'block', at, statements };
}

// ── EXEC ─────────────────────────────────────────────────────────────────────────────────────────────────────

function parseExec(reader: Reader): FlowStatement {
  const at = reader.at;
  reader.take();
  if (reader.accept('(')) {
    const text = parseExecText(reader);
    reader.expect(')');
    return { kind: 'exec-text', at, text };
  }
  const result = reader.next.kind === 'variable' ? reader.variable() : null;
  // A variable in first place can only be the one that receives the result, so `=` has to follow.
  if (result !== null) reader.expect('=');
  const procedure: ObjectName = reader.objectName();
  // Without a semicolon the next token may begin another statement: in `EXEC p SELECT 1` the list
  // isn't tried at all.
  const hasArguments = reader.next.kind === 'variable' || seesConstant(reader);
  return {
    kind: 'exec-procedure',
    at,
    result,
    procedure,
    arguments: hasArguments ? reader.list(() => parseExecArgument(reader)) : [],
  };
}

function seesConstant(reader: Reader): boolean {
  return ['number', 'text', 'national-text'].includes(reader.next.kind) || reader.seesOneOf(['-', 'NULL']);
}

/** Texts and variables joined by +; the server takes no functions here. */
function parseExecText(reader: Reader) {
  const from = reader.position;
  do {
    if (reader.next.kind === 'variable') reader.variable();
    else reader.textLiteral();
  } while (reader.accept('+'));
  // The first walk only checked the parts. Going back lets parseExpression build the tree from the
  // same tokens.
  reader.position = from;
  return parseExpression(reader);
}

function parseExecArgument(reader: Reader) {
  const named = reader.next.kind === 'variable' && reader.ahead(1).word === '=';
  const name = named ? reader.variable() : null;
  if (named) reader.expect('=');
  const at = reader.at;
  if (reader.next.kind === 'variable') {
    const variable = reader.take().value;
    const output = reader.accept('OUTPUT') || reader.accept('OUT');
    return { name, value: { kind: 'variable' as const, at, name: variable }, output };
  }
  if (!seesConstant(reader)) reader.refuse();
  const value = parseExpression(reader);
  // parseExpression also reads on through `5 + 2`. The first token that starts after the left
  // side, here the `+`, is the one refused.
  if (value.kind === 'arithmetic') reader.refuse(reader.tokens.find((token) => token.at > value.left.at));
  return { name, value, output: false };
}
