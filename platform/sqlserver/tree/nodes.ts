/**
 * The tree that a text becomes: grammar only, no table, no type rule, no SQLite. Each node keeps the place of
 * its first character in the batch's text (`at`), so that every refusal can name it.
 */
import type { SqlType } from '../types.ts';

interface Node {
  at: number;
}

/** A name of one to four parts, the last one the object's: `notes`, `dbo.notes`, `MorDb001.dbo.notes`, `other..notes`. */
export interface ObjectName extends Node {
  parts: string[];
}

// ── values ───────────────────────────────────────────────────────────────────────────────────────────────────

export type Expression =
  | (Node & { kind: 'number'; text: string }) // as written: 5, 5.0, .5, 1e3
  | (Node & { kind: 'text'; value: string; national: boolean }) // national: with N
  | (Node & { kind: 'null' })
  | (Node & { kind: 'variable'; name: string }) // @x, @@ROWCOUNT
  | (Node & { kind: 'column'; path: string[] }) // name, alias.name, schema.table.name; INSERTED.x and DELETED.x too
  | (Node & { kind: 'sign'; operator: '-' | '+'; operand: Expression })
  | (Node & {
      kind: 'arithmetic';
      operator: '+' | '-' | '*' | '/' | '%';
      left: Expression;
      right: Expression;
    })
  | (Node & { kind: 'call'; name: string; arguments: Expression[] }) // scalar functions; DATEADD's part comes as a column of one name
  | (Node & { kind: 'aggregate'; name: AggregateName; distinct: boolean; argument: Expression | null }) // null: COUNT(*)
  | (Node & {
      kind: 'window';
      function: WindowFunction;
      partitionBy: Expression[];
      orderBy: OrderItem[];
      frame: WindowFrame | null;
    })
  | (Node & {
      kind: 'cast';
      operand: Expression;
      type: SqlType;
      style: Expression | null;
      form: 'cast' | 'convert';
      try: boolean;
    })
  | (Node & {
      kind: 'case';
      subject: Expression;
      branches: { when: Expression; then: Expression }[];
      otherwise: Expression | null;
    })
  | (Node & {
      kind: 'searched-case';
      branches: { when: Condition; then: Expression }[];
      otherwise: Expression | null;
    })
  | (Node & { kind: 'iif'; condition: Condition; then: Expression; otherwise: Expression })
  | (Node & { kind: 'subquery'; query: Query })
  | (Node & { kind: 'next-value'; sequence: ObjectName });

export type AggregateName = 'count' | 'sum' | 'avg' | 'min' | 'max';

export type WindowFunction = { name: 'row_number' } | { name: AggregateName; argument: Expression | null };

/** ROWS BETWEEN … AND …; null ends are unbounded. */
export interface WindowFrame {
  from: number | null;
  to: number | null;
}

/** Conditions are no values and values no conditions. */
export type Condition =
  | (Node & { kind: 'and' | 'or'; left: Condition; right: Condition })
  | (Node & { kind: 'not'; operand: Condition })
  | (Node & {
      kind: 'compare';
      operator: '=' | '<>' | '<' | '<=' | '>' | '>=';
      left: Expression;
      right: Expression;
    })
  | (Node & { kind: 'is-null'; operand: Expression; negated: boolean })
  | (Node & { kind: 'in-list'; operand: Expression; items: Expression[]; negated: boolean })
  | (Node & { kind: 'in-query'; operand: Expression; query: Query; negated: boolean })
  | (Node & { kind: 'between'; operand: Expression; low: Expression; high: Expression; negated: boolean })
  | (Node & {
      kind: 'like';
      operand: Expression;
      pattern: Expression;
      escape: Expression | null;
      negated: boolean;
    })
  | (Node & { kind: 'exists'; query: Query });

// ── reading ──────────────────────────────────────────────────────────────────────────────────────────────────

export interface OrderItem extends Node {
  expression: Expression;
  descending: boolean;
}

/** A whole query: names given by WITH, one or more selects joined by UNION, and its order. */
export interface Query extends Node {
  with: CommonTable[];
  body: QueryBody;
  orderBy: OrderItem[];
}

export interface CommonTable extends Node {
  name: string;
  columns: string[] | null;
  query: Query;
}

export type QueryBody = Select | (Node & { kind: 'union'; all: boolean; left: QueryBody; right: QueryBody });

export interface Select extends Node {
  kind: 'select';
  distinct: boolean;
  top: Expression | null;
  items: SelectItem[];
  into: ObjectName | null;
  /** Empty without FROM. Comma-separated sources stand side by side. */
  from: Source[];
  where: Condition | null;
  groupBy: Expression[];
  having: Condition | null;
}

export type SelectItem =
  | (Node & { kind: 'item'; expression: Expression; alias: string | null })
  | (Node & { kind: 'star'; of: string[] | null }) // *, alias.*
  | (Node & { kind: 'assign'; variable: string; expression: Expression }); // SELECT @x = …

export type Source =
  | (Node & { kind: 'table'; name: ObjectName; alias: string | null; hints: TableHint[] }) // tables, views, WITH names, @tables, INSERTED, DELETED
  | (Node & { kind: 'derived'; query: Query; alias: string; columns: string[] | null })
  | (Node & { kind: 'values'; rows: Expression[][]; alias: string; columns: string[] })
  | (Node & {
      kind: 'json';
      text: Expression;
      path: string | null;
      alias: string | null;
      columns: JsonColumn[];
    })
  | (Node & {
      kind: 'join';
      join: 'inner' | 'left' | 'cross';
      left: Source;
      right: Source;
      on: Condition | null;
    })
  | (Node & { kind: 'apply'; apply: 'cross' | 'outer'; left: Source; right: Source });

/** A column of OPENJSON … WITH; without a path it is the property of its own name. */
export interface JsonColumn {
  name: string;
  type: SqlType;
  path: string | null;
}

export type TableHint = 'holdlock' | 'tablock';

// ── writing ──────────────────────────────────────────────────────────────────────────────────────────────────

export interface OutputClause extends Node {
  items: SelectItem[];
  into: { target: ObjectName; columns: string[] | null } | null;
}

/** SET column = value, or column = DEFAULT (value null). */
export interface Assignment extends Node {
  column: string[];
  value: Expression | null;
}

export interface Insert extends Node {
  kind: 'insert';
  with: CommonTable[];
  target: ObjectName;
  columns: string[] | null;
  output: OutputClause | null;
  source:
    | { kind: 'values'; rows: (Expression | 'default')[][] }
    | { kind: 'query'; query: Query }
    | { kind: 'default-values' };
}

export interface Update extends Node {
  kind: 'update';
  with: CommonTable[];
  /** A table, an alias of FROM, or a name of WITH. */
  target: ObjectName;
  top: Expression | null;
  set: Assignment[];
  output: OutputClause | null;
  from: Source[];
  where: Condition | null;
}

export interface Delete extends Node {
  kind: 'delete';
  with: CommonTable[];
  target: ObjectName;
  top: Expression | null;
  output: OutputClause | null;
  from: Source[];
  where: Condition | null;
}

export interface Merge extends Node {
  kind: 'merge';
  target: ObjectName;
  alias: string | null;
  hints: TableHint[];
  source: Source;
  on: Condition;
  whenMatched: { condition: Condition | null; set: Assignment[] } | null;
  whenNotMatched: {
    condition: Condition | null;
    columns: string[] | null;
    values: (Expression | 'default')[];
  } | null;
  output: OutputClause | null;
  /** Missing last semicolon: refused with 10713. */
  terminated: boolean;
}

// ── schema ───────────────────────────────────────────────────────────────────────────────────────────────────

export interface ColumnDefinition extends Node {
  name: string;
  type: SqlType;
  /** null: not stated. */
  nullable: boolean | null;
  identity: { seed: number; increment: number } | null;
  default: { name: string | null; value: Expression; text: string } | null;
  /** PRIMARY KEY, UNIQUE, CHECK and REFERENCES written at the column. */
  constraints: TableConstraint[];
  /** ADD … DEFAULT … WITH VALUES */
  withValues: boolean;
}

export type ReferentialAction = 'no action' | 'cascade' | 'set null';

export type TableConstraint = Node & { name: string | null } & (
    | { kind: 'primary-key' | 'unique'; columns: IndexColumn[]; clustered: boolean | null }
    | { kind: 'check'; condition: Condition; text: string }
    | {
        kind: 'foreign-key';
        columns: string[];
        target: ObjectName;
        targetColumns: string[] | null;
        onDelete: ReferentialAction;
        onUpdate: ReferentialAction;
      }
    | { kind: 'default'; column: string; value: Expression; text: string; withValues: boolean }
  );

export interface IndexColumn extends Node {
  name: string;
  descending: boolean;
}

export type SchemaStatement =
  | (Node & {
      kind: 'create-table';
      name: ObjectName;
      columns: ColumnDefinition[];
      constraints: TableConstraint[];
    })
  | (Node & { kind: 'drop-table'; names: ObjectName[]; ifExists: boolean })
  | (Node & { kind: 'alter-table'; name: ObjectName; action: AlterTableAction })
  | (Node & {
      kind: 'create-index';
      name: string;
      table: ObjectName;
      unique: boolean;
      clustered: boolean;
      columns: IndexColumn[];
      include: string[];
      where: Condition | null;
      whereText: string | null;
    })
  | (Node & { kind: 'drop-index'; name: string; table: ObjectName; ifExists: boolean })
  | (Node & { kind: 'rebuild-indexes'; index: string | null; table: ObjectName }) // null: ALL
  | (Node & {
      kind: 'create-view' | 'alter-view' | 'create-or-alter-view';
      name: ObjectName;
      columns: string[] | null;
      query: Query;
      text: string;
    })
  | (Node & { kind: 'drop-view'; names: ObjectName[]; ifExists: boolean })
  | (Node & {
      kind: 'create-trigger' | 'create-or-alter-trigger';
      name: ObjectName;
      table: ObjectName;
      events: ('insert' | 'update' | 'delete')[];
      body: Statement[];
      text: string;
    })
  | (Node & { kind: 'drop-trigger'; names: ObjectName[]; ifExists: boolean })
  | (Node & {
      kind: 'create-sequence';
      name: ObjectName;
      type: SqlType;
      start: bigint;
      increment: bigint;
      cached: boolean;
    })
  | (Node & { kind: 'cache-sequence'; name: ObjectName; cached: boolean })
  | (Node & { kind: 'restart-sequence'; name: ObjectName; with: bigint | null })
  | (Node & { kind: 'drop-sequence'; names: ObjectName[]; ifExists: boolean });

export type AlterTableAction =
  | { kind: 'add'; columns: ColumnDefinition[]; constraints: TableConstraint[]; check: boolean } // check: false WITH NOCHECK
  | { kind: 'alter-column'; name: string; type: SqlType; nullable: boolean | null }
  | { kind: 'drop'; items: { kind: 'column' | 'constraint'; name: string; ifExists: boolean }[] }
  | { kind: 'switch-constraints'; on: boolean; validate: boolean; names: string[] | 'all' }; // [WITH CHECK] CHECK | NOCHECK CONSTRAINT

// ── the server ───────────────────────────────────────────────────────────────────────────────────────────────

export type ServerStatement =
  | (Node & { kind: 'create-database'; name: string })
  | (Node & { kind: 'drop-database'; names: string[]; ifExists: boolean })
  | (Node & {
      kind: 'alter-database-access';
      name: string;
      access: 'single_user' | 'multi_user';
      rollbackImmediate: boolean;
    })
  /** What it is set to is how this server always works. */
  | (Node & { kind: 'keep-database-settings'; name: string })
  /** null: the current one. */
  | (Node & { kind: 'allow-snapshots'; name: string | null; on: boolean })
  | (Node & { kind: 'backup-database'; name: string; path: Expression; options: string[] }) // options in capitals: COPY_ONLY …
  | (Node & {
      kind: 'restore-database';
      name: string;
      path: Expression;
      moves: { logical: Expression; path: Expression }[];
      options: string[];
    })
  | (Node & { kind: 'dbcc'; command: string; arguments: Expression[]; words: string[]; options: string[] }) // words: RESEED, NORESEED …
  | (Node & {
      kind: 'create-login' | 'alter-login';
      name: string;
      password: string | null;
      options: { name: string; value: string }[];
      enable: boolean | null;
    })
  | (Node & { kind: 'add-role-member'; role: string; member: string })
  | (Node & { kind: 'alter-authorization'; database: string; login: string });

// ── the flow of a batch ──────────────────────────────────────────────────────────────────────────────────────

export type FlowStatement =
  | (Node & {
      kind: 'declare';
      variables: { at: number; name: string; type: SqlType; value: Expression | null }[];
    })
  | (Node & {
      kind: 'declare-table';
      name: string;
      columns: ColumnDefinition[];
      constraints: TableConstraint[];
    })
  | (Node & { kind: 'set-variable'; name: string; value: Expression })
  | (Node & { kind: 'set-option'; names: string[]; value: string }) // names and value in capitals; IDENTITY_INSERT: names = [option, table as written]
  | (Node & { kind: 'if'; condition: Condition; then: Statement; otherwise: Statement | null })
  | (Node & { kind: 'block'; statements: Statement[] })
  | (Node & { kind: 'print'; value: Expression })
  | (Node & { kind: 'exec-text'; text: Expression }) // EXEC(N'…' + @x)
  | (Node & {
      kind: 'exec-procedure';
      result: string | null;
      procedure: ObjectName;
      arguments: { name: string | null; value: Expression; output: boolean }[];
    })
  | (Node & { kind: 'select'; query: Query });

export type Statement = FlowStatement | Insert | Update | Delete | Merge | SchemaStatement | ServerStatement;

/** What goes in one message to the server. */
export interface Batch {
  text: string;
  statements: Statement[];
}
