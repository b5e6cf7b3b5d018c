/** CREATE, ALTER and DROP of tables, indexes, views, triggers and sequences. */
import type {
  AlterTableAction,
  ColumnDefinition,
  IndexColumn,
  ObjectName,
  ReferentialAction,
  SchemaStatement,
  Statement,
  TableConstraint,
} from './nodes.ts';
import { parseCondition, parseWholeValue } from './parse-expression.ts';
import { parseQuery, parseWith } from './parse-query.ts';
import { parseType } from './parse-type.ts';
import type { Reader } from './reader.ts';

/**
 * Picks the one member of the SchemaStatement union with that kind, so a function returning
 * Of<'create-index'> is checked against the exact fields of that statement.
 */
type Of<Kind extends SchemaStatement['kind']> = Extract<SchemaStatement, { kind: Kind }>;

type ViewKind = 'create-view' | 'alter-view' | 'create-or-alter-view';
type TriggerKind = 'create-trigger' | 'create-or-alter-trigger';

// ── columns and constraints ──────────────────────────────────────────────────────────────────────────────────

/** Columns and table constraints between parentheses. */
export function parseTableParts(reader: Reader): {
  columns: ColumnDefinition[];
  constraints: TableConstraint[];
} {
  const columns: ColumnDefinition[] = [];
  const constraints: TableConstraint[] = [];
  reader.expect('(');
  // The body runs before the first comma test, so an empty pair of parentheses is refused by the
  // column parser. After `a INT,` the loop stops if `)` is next, so `(a INT,)` gives one column.
  do {
    if (seesConstraint(reader)) constraints.push(parseTableConstraint(reader));
    else columns.push(parseColumnDefinition(reader));
  } while (reader.accept(',') && !reader.sees(')')); // one comma too many is allowed
  reader.expect(')');
  return { columns, constraints };
}

/**
 * Only looks at the next word and reads nothing, because parseTableConstraint has to see that word
 * itself. A list entry that opens with none of these words is taken as a column.
 */
function seesConstraint(reader: Reader): boolean {
  return reader.seesOneOf(['CONSTRAINT', 'PRIMARY', 'UNIQUE', 'CHECK', 'FOREIGN', 'DEFAULT']);
}

function parseColumnDefinition(reader: Reader): ColumnDefinition {
  const at = reader.at;
  // Properties are evaluated in the order written, so the name is read before the type. Moving
  // these lines would change what the reader is asked for first. The nulls mean "not written",
  // which parseColumnOption uses to notice a repeated option.
  const column: ColumnDefinition = {
    at,
    name: reader.name(),
    type: parseType(reader, 'declaration'),
    nullable: null,
    identity: null,
    default: null,
    constraints: [],
    withValues: false,
  };
  // The loop has no body because the work is done in the condition: each call reads one option
  // into `column`, and false means that none was left. Options may therefore come in any order.
  while (parseColumnOption(reader, column));
  return column;
}

/**
 * Reads one option and stores it in `column`, or returns false without having read anything, which
 * ends the loop in parseColumnDefinition.
 */
function parseColumnOption(reader: Reader, column: ColumnDefinition): boolean {
  // Kept before anything is read. It gives the place to report a repeated option, the position of
  // a constraint, and below it tells NOT NULL from NULL.
  const start = reader.next;
  if (reader.accept('NOT', 'NULL') || reader.accept('NULL')) {
    if (column.nullable !== null) reader.refuse(start);
    // Both spellings end up here, and the first word decides: for NOT NULL `start` is NOT, so
    // nullable is false; for NULL alone it is true.
    column.nullable = start.word === 'NULL';
    return true;
  }
  if (reader.accept('IDENTITY')) {
    column.identity = parseIdentity(reader);
    return true;
  }
  // The name is read before it is known what it belongs to, since both a default and the
  // constraints further down can carry one.
  const name = reader.accept('CONSTRAINT') ? reader.name() : null;
  if (reader.accept('DEFAULT')) {
    if (column.default !== null) reader.refuse(start);
    column.default = { name, ...parseDefaultValue(reader) };
    column.withValues = reader.accept('WITH', 'VALUES');
    return true;
  }
  const constraint = parseColumnConstraint(reader, column.name, start.at, name);
  if (constraint !== null) {
    column.constraints.push(constraint);
    return true;
  }
  // CONSTRAINT and a name have been read by now, so something nameable has to follow. Returning
  // false instead would drop the name silently and go on in the middle of an option.
  if (name !== null) reader.refuse();
  return false;
}

/**
 * The parentheses can be left out, but not half filled: IDENTITY means (1, 1), IDENTITY(5, 10)
 * gives seed 5 and increment 10, and IDENTITY(5) is refused for want of the comma.
 */
function parseIdentity(reader: Reader): { seed: number; increment: number } {
  if (!reader.accept('(')) return { seed: 1, increment: 1 };
  const seed = Number(reader.wholeNumber());
  reader.expect(',');
  const increment = Number(reader.wholeNumber());
  reader.expect(')');
  return { seed, increment };
}

/**
 * Returns the parsed value together with its source text. The text has to be asked for after
 * parsing, when the reader stands behind the value. Callers spread both fields into their own
 * node.
 */
function parseDefaultValue(reader: Reader) {
  const at = reader.at;
  const value = parseWholeValue(reader);
  return { value, text: reader.written(at) };
}

function parseColumnConstraint(
  reader: Reader,
  column: string,
  at: number,
  name: string | null,
): TableConstraint | null {
  // A constraint written after a column covers that column alone, so the list that a table
  // constraint would read from parentheses is built here, with the constraint's own position.
  const itself = [{ at, name: column, descending: false }];
  if (reader.accept('PRIMARY', 'KEY')) {
    return { kind: 'primary-key', at, name, columns: itself, clustered: parseClustered(reader) };
  }
  if (reader.accept('UNIQUE')) {
    return { kind: 'unique', at, name, columns: itself, clustered: parseClustered(reader) };
  }
  if (reader.accept('CHECK')) return parseCheck(reader, at, name);
  // FOREIGN KEY may be left out after a column. REFERENCES is only looked at, because
  // parseReferences expects to read it itself.
  if (reader.accept('FOREIGN', 'KEY') || reader.sees('REFERENCES')) {
    return parseReferences(reader, at, name, [column]);
  }
  return null;
}

/**
 * Here the columns are written out after the constraint, unlike in parseColumnConstraint. There is
 * no null result: seesConstraint has already promised a constraint, so anything unknown is
 * refused.
 */
function parseTableConstraint(reader: Reader): TableConstraint {
  const at = reader.at;
  const name = reader.accept('CONSTRAINT') ? reader.name() : null;
  if (reader.accept('PRIMARY', 'KEY')) {
    // CLUSTERED or NONCLUSTERED stands before the column list, so it must be read first.
    const clustered = parseClustered(reader);
    return { kind: 'primary-key', at, name, clustered, columns: parseIndexColumns(reader) };
  }
  if (reader.accept('UNIQUE')) {
    const clustered = parseClustered(reader);
    return { kind: 'unique', at, name, clustered, columns: parseIndexColumns(reader) };
  }
  if (reader.accept('CHECK')) return parseCheck(reader, at, name);
  if (reader.accept('FOREIGN', 'KEY')) {
    return parseReferences(
      reader,
      at,
      name,
      reader.group(() => reader.name()),
    );
  }
  // The table form names its column after the value, as in DEFAULT 0 FOR a, whereas after a column
  // the default is stored on the column itself.
  if (reader.accept('DEFAULT')) {
    const value = parseDefaultValue(reader);
    reader.expect('FOR');
    const column = reader.name();
    return { kind: 'default', at, name, column, ...value, withValues: reader.accept('WITH', 'VALUES') };
  }
  return reader.refuse();
}

/**
 * Null means that neither word was written. Constraints keep that third state in the tree, while
 * parseCreateIndex turns it into false.
 */
function parseClustered(reader: Reader): boolean | null {
  if (reader.accept('CLUSTERED')) return true;
  return reader.accept('NONCLUSTERED') ? false : null;
}

function parseIndexColumns(reader: Reader): IndexColumn[] {
  return reader.group(() => {
    const at = reader.at;
    const name = reader.name();
    const descending = reader.accept('DESC');
    // ASC is what holds without a word, so it is read and leaves no trace: `(a ASC, b DESC)` gives
    // descending false, then true.
    if (!descending) reader.accept('ASC');
    return { at, name, descending };
  });
}

function parseCheck(reader: Reader, at: number, name: string | null): TableConstraint {
  reader.expect('(');
  const from = reader.at;
  const condition = parseCondition(reader);
  // Taken before the closing parenthesis is read, so that the text holds the condition without its
  // parentheses.
  const text = reader.written(from);
  reader.expect(')');
  return { kind: 'check', at, name, condition, text };
}

function parseReferences(
  reader: Reader,
  at: number,
  name: string | null,
  columns: string[],
): TableConstraint {
  reader.expect('REFERENCES');
  const target = reader.objectName();
  // Null records that no columns were named on the referenced table, which is different from a
  // list.
  const targetColumns = reader.sees('(') ? reader.group(() => reader.name()) : null;
  let onDelete: ReferentialAction = 'no action';
  let onUpdate: ReferentialAction = 'no action';
  // ON DELETE and ON UPDATE can come in either order, and one that is missing stays 'no action'.
  // Once ON is seen, a word other than DELETE or UPDATE is refused.
  while (reader.sees('ON')) {
    if (reader.accept('ON', 'DELETE')) onDelete = parseAction(reader);
    else {
      reader.expect('ON', 'UPDATE');
      onUpdate = parseAction(reader);
    }
  }
  return { kind: 'foreign-key', at, name, columns, target, targetColumns, onDelete, onUpdate };
}

function parseAction(reader: Reader): ReferentialAction {
  if (reader.accept('NO', 'ACTION')) return 'no action';
  if (reader.accept('CASCADE')) return 'cascade';
  reader.expect('SET', 'NULL');
  return 'set null';
}

// ── statements ───────────────────────────────────────────────────────────────────────────────────────────────

/** CREATE and ALTER of what belongs to the schema of a database; null when the next words mean something else. */
export function parseSchema(reader: Reader): SchemaStatement | null {
  const at = reader.at;
  if (reader.accept('CREATE', 'TABLE')) {
    return { kind: 'create-table', at, name: reader.objectName(), ...parseTableParts(reader) };
  }
  if (reader.accept('ALTER', 'TABLE')) {
    return { kind: 'alter-table', at, name: reader.objectName(), action: parseAlterTable(reader) };
  }
  // CREATE is only looked at here, with the word behind it, since UNIQUE and CLUSTERED can stand
  // before INDEX. parseCreateIndex then reads the statement from CREATE on, and other CREATE
  // statements stay unread.
  if (
    reader.seesOneOf(['CREATE']) &&
    ['UNIQUE', 'CLUSTERED', 'NONCLUSTERED', 'INDEX'].includes(reader.ahead(1).word)
  ) {
    return parseCreateIndex(reader);
  }
  if (reader.accept('ALTER', 'INDEX')) return parseRebuild(reader, at);
  if (reader.sees('CREATE', 'SEQUENCE')) return parseCreateSequence(reader);
  if (reader.accept('ALTER', 'SEQUENCE')) {
    const name = reader.objectName();
    if (reader.accept('NO', 'CACHE')) return { kind: 'cache-sequence', at, name, cached: false };
    if (reader.accept('CACHE')) return { kind: 'cache-sequence', at, name, cached: true };
    reader.expect('RESTART');
    return { kind: 'restart-sequence', at, name, with: reader.accept('WITH') ? reader.wholeNumber() : null };
  }
  return reader.sees('DROP') ? parseDrop(reader) : null;
}

function parseAlterTable(reader: Reader): AlterTableAction {
  if (reader.accept('ALTER', 'COLUMN')) {
    const name = reader.name();
    const type = parseType(reader, 'declaration');
    // Three outcomes: false for NOT NULL, true for NULL, and null when the statement says nothing
    // about it.
    const nullable = reader.accept('NOT', 'NULL') ? false : reader.accept('NULL') ? true : null;
    return { kind: 'alter-column', name, type, nullable };
  }
  if (reader.accept('DROP')) return { kind: 'drop', items: parseDroppedParts(reader) };

  // WITH CHECK and WITH NOCHECK come before the action and mean different things by default. ADD
  // checks unless NOCHECK is written, so it gets `!unchecked`; switching a constraint records
  // `validate` only when WITH CHECK is written.
  const validate = reader.accept('WITH', 'CHECK');
  const unchecked = !validate && reader.accept('WITH', 'NOCHECK');
  if (reader.accept('ADD')) return parseAdd(reader, !unchecked);
  // This CHECK is the action and not the WITH option above: WITH CHECK CHECK CONSTRAINT c gives
  // validate true and on true, and NOCHECK CONSTRAINT c gives false for both.
  const on = reader.accept('CHECK', 'CONSTRAINT');
  if (!on) reader.expect('NOCHECK', 'CONSTRAINT');
  const names = reader.accept('ALL') ? 'all' : reader.list(() => reader.name());
  return { kind: 'switch-constraints', on, validate, names };
}

function parseAdd(reader: Reader, check: boolean): AlterTableAction {
  const columns: ColumnDefinition[] = [];
  const constraints: TableConstraint[] = [];
  // Columns and constraints can be mixed behind one ADD. Unlike in parseTableParts, no closing
  // parenthesis ends the list, so a comma must be followed by another entry.
  do {
    if (seesConstraint(reader)) constraints.push(parseTableConstraint(reader));
    else columns.push(parseColumnDefinition(reader));
  } while (reader.accept(','));
  return { kind: 'add', columns, constraints, check };
}

/** `DROP CONSTRAINT a, b, COLUMN c`: a word holds for the names after it. */
function parseDroppedParts(reader: Reader) {
  // Declared outside the callback so that it lasts from one item to the next. It starts as
  // 'constraint', which is why DROP a, with no word before the name, drops a constraint. ifExists
  // is set anew for each item.
  let kind: 'column' | 'constraint' = 'constraint';
  return reader.list(() => {
    let ifExists = false;
    if (reader.accept('COLUMN')) kind = 'column';
    else if (reader.accept('CONSTRAINT')) kind = 'constraint';
    if (reader.accept('IF', 'EXISTS')) ifExists = true;
    return { kind, name: reader.name(), ifExists };
  });
}

function parseCreateIndex(reader: Reader): Of<'create-index'> {
  const at = reader.at;
  reader.expect('CREATE');
  const unique = reader.accept('UNIQUE');
  const clustered = parseClustered(reader) ?? false;
  reader.expect('INDEX');
  const name = reader.name();
  reader.expect('ON');
  const table = reader.objectName();
  const columns = parseIndexColumns(reader);
  const include = reader.accept('INCLUDE') ? reader.group(() => reader.name()) : [];
  // The position of the token after WHERE, worked out while WHERE is still the next one. Without a
  // WHERE it points elsewhere, but then `whereText` is null and it is not used.
  const from = reader.ahead(1).at;
  const where = reader.accept('WHERE') ? parseCondition(reader) : null;
  const whereText = where === null ? null : reader.written(from);
  return { kind: 'create-index', at, name, table, unique, clustered, columns, include, where, whereText };
}

function parseRebuild(reader: Reader, at: number): Of<'rebuild-indexes'> {
  // A null index stands for ALL, meaning every index of the table.
  const index = reader.accept('ALL') ? null : reader.name();
  reader.expect('ON');
  const table = reader.objectName();
  reader.expect('REBUILD');
  return { kind: 'rebuild-indexes', at, index, table };
}

function parseCreateSequence(reader: Reader): Of<'create-sequence'> {
  const at = reader.at;
  reader.expect('CREATE', 'SEQUENCE');
  const name = reader.objectName();
  const type = reader.accept('AS') ? parseType(reader, 'declaration') : { name: 'bigint' as const };
  let start: bigint | null = null;
  let increment = 1n;
  let cached = true;
  // Options come in any order until a word fits none of them. NO CYCLE is read but stored nowhere,
  // and it does not clash with NO CACHE, because both words have to match.
  for (;;) {
    if (reader.accept('START', 'WITH')) start = reader.wholeNumber();
    else if (reader.accept('INCREMENT', 'BY')) increment = reader.wholeNumber();
    else if (reader.accept('NO', 'CACHE')) cached = false;
    else if (reader.accept('CACHE')) cached = true;
    else if (!reader.accept('NO', 'CYCLE')) break;
  }
  // Without a start the real server begins at the type's lowest value.
  const lowest = { smallint: -(2n ** 15n), int: -(2n ** 31n), bigint: -(2n ** 63n) };
  // `lowest` has two uses: its keys are the types a sequence may have, and its values are the
  // default starts, such as -32768 for smallint. The test must precede the lookup below, and it
  // applies even when a start is given.
  if (!(type.name in lowest)) {
    reader.fail(
      11702,
      `The sequence object '${name.parts.at(-1)!}' must be of data type int, bigint, smallint.`,
    );
  }
  // The fallback uses `??`, so START WITH 0 keeps its 0 and only a missing start takes the lowest
  // value.
  return {
    kind: 'create-sequence',
    at,
    name,
    type,
    start: start ?? lowest[type.name as keyof typeof lowest],
    increment,
    cached,
  };
}

/**
 * Returns null before reading anything when the word after DROP is not handled here, so DROP
 * DATABASE stays whole for parseServer.
 */
function parseDrop(reader: Reader): SchemaStatement | null {
  const at = reader.at;
  // Kept apart from the other kinds because an index is found through its table: one name, then ON
  // and the table, where the others take a list of names.
  if (reader.accept('DROP', 'INDEX')) {
    const ifExists = reader.accept('IF', 'EXISTS');
    const name = reader.name();
    reader.expect('ON');
    return { kind: 'drop-index', at, name, table: reader.objectName(), ifExists };
  }
  const kinds = {
    TABLE: 'drop-table',
    VIEW: 'drop-view',
    TRIGGER: 'drop-trigger',
    SEQUENCE: 'drop-sequence',
  } as const;
  const kind = kinds[reader.ahead(1).word as keyof typeof kinds];
  if (kind === undefined) return null;
  // Only now are DROP and the word behind it read, because the lookup above merely looked ahead.
  reader.take();
  reader.take();
  const ifExists = reader.accept('IF', 'EXISTS');
  return { kind, at, names: reader.list(() => reader.objectName()), ifExists };
}

// ── views and triggers: each is a batch of its own ───────────────────────────────────────────────────────────

/** CREATE, ALTER or CREATE OR ALTER before VIEW or TRIGGER; null when something else follows. */
export function seesModule(reader: Reader): 'VIEW' | 'TRIGGER' | null {
  // Counts the words before VIEW or TRIGGER: three in CREATE OR ALTER VIEW, one in CREATE VIEW.
  // The long form is tested first, since it also begins with CREATE and would otherwise find OR at
  // distance one. Nothing is read.
  const distance = reader.sees('CREATE', 'OR', 'ALTER') ? 3 : reader.seesOneOf(['CREATE', 'ALTER']) ? 1 : 0;
  const word = distance === 0 ? '' : reader.ahead(distance).word;
  return word === 'VIEW' || word === 'TRIGGER' ? word : null;
}

export function parseModule(reader: Reader): SchemaStatement {
  const at = reader.at;
  const either = reader.accept('CREATE', 'OR', 'ALTER');
  const create = !either && reader.accept('CREATE');
  if (!either && !create) reader.expect('ALTER');
  if (reader.accept('VIEW')) {
    return parseView(reader, at, either ? 'create-or-alter-view' : create ? 'create-view' : 'alter-view');
  }
  // A plain ALTER is accepted for views only, so ALTER TRIGGER stops here although seesModule
  // reports it as a trigger.
  if (!either && !create) reader.refuse();
  reader.expect('TRIGGER');
  return parseTrigger(reader, at, either ? 'create-or-alter-trigger' : 'create-trigger');
}

function parseView(reader: Reader, at: number, kind: ViewKind): SchemaStatement {
  const name = reader.objectName();
  // Two parts, schema and name, are allowed; a third in front would be the database.
  if (name.parts.length > 2) {
    reader.fail(
      166,
      "'CREATE/ALTER VIEW' does not allow specifying the database name as a prefix to the object name.",
      at,
    );
  }
  const columns = reader.sees('(') ? reader.group(() => reader.name()) : null;
  reader.expect('AS');
  // The WITH tables stand before the query and are read separately, then laid over the query's own
  // `with` field. Spreading in the other order would lose them.
  const withTables = parseWith(reader);
  const query = { ...parseQuery(reader), with: withTables };
  // Runs from CREATE or ALTER to the end of the query. It is taken before the semicolons are
  // skipped, so they are not part of the text.
  const text = reader.written(at);
  while (reader.accept(';'));
  // A view fills its whole batch, so a second statement after it is refused.
  if (reader.next.kind !== 'end') reader.refuse();
  return { kind, at, name, columns, query, text };
}

function parseTrigger(reader: Reader, at: number, kind: TriggerKind): SchemaStatement {
  const name: ObjectName = reader.objectName();
  reader.expect('ON');
  const table = reader.objectName();
  if (!reader.accept('AFTER')) reader.expect('FOR');
  const events = reader.list(() => {
    const event = reader.take();
    if (!['INSERT', 'UPDATE', 'DELETE'].includes(event.word)) reader.refuse(event);
    return event.word.toLowerCase() as 'insert' | 'update' | 'delete';
  });
  // A repeated event is one whose first position is not its own: in INSERT, DELETE, INSERT the
  // third has index 2 but is first found at 0. The inner `at` is that index and hides the
  // statement's position only within the callback.
  const twice = events.find((event, at) => events.indexOf(event) !== at);
  if (twice !== undefined) {
    const action = twice.toUpperCase();
    reader.fail(
      1034,
      `Syntax error: Duplicate specification of the action "${action}" in the trigger declaration.`,
      at,
    );
  }
  reader.expect('AS');
  const body: Statement[] = [];
  while (reader.accept(';'));
  do {
    // The rule for a statement is reached through the reader. Everything up to the end of the
    // batch belongs to the body, and because the test comes last, a trigger with nothing after AS
    // is not accepted.
    body.push(reader.rules.statement(reader));
    while (reader.accept(';'));
  } while (reader.next.kind !== 'end');
  return { kind, at, name, table, events, body, text: reader.written(at) };
}
