/** Checks and repairs of a whole database. */
import { findObject, nameParts } from '../../check/names.ts';
import type { OpenDatabase } from '../../context.ts';
import type { Expression, ServerStatement } from '../../tree/nodes.ts';
import type { Waiting } from '../../transactions.ts';
import { SqlError, type ResultColumn } from '../../types.ts';
import { reseed } from '../counters.ts';
import { planValue } from '../query.ts';
import type { Running } from '../running.ts';
import { constraintViolations } from '../schema.ts';
import { findDamage } from './damage.ts';
import { missingDatabase } from './failures.ts';
import { emptyLog } from './files.ts';

type Dbcc = Extract<ServerStatement, { kind: 'dbcc' }>;

const text = (name: string, length: number): ResultColumn => ({
  name,
  type: { name: 'nvarchar', length },
  nullable: true,
});
const whole = (name: string): ResultColumn => ({ name, type: { name: 'int' }, nullable: true });

/** A name written bare, in brackets or as text; 0 and nothing mean the session's own. */
function nameOf(argument: Expression | undefined): string | null {
  if (!argument || (argument.kind === 'number' && argument.text === '0')) return null;
  if (argument.kind === 'column') return argument.path.at(-1)!;
  if (argument.kind === 'text') return argument.value;
  throw new SqlError(2560, 'Parameter 1 is incorrect for this DBCC statement.');
}

function databaseOf(statement: Dbcc, { context }: Running): OpenDatabase {
  const name = nameOf(statement.arguments[0]);
  const database = name === null ? context.database : context.findDatabase(name);
  if (!database) throw missingDatabase(name!);
  return database;
}

export function* runDbcc(statement: Dbcc, running: Running): Waiting {
  switch (statement.command) {
    case 'CHECKDB':
      return yield* checkDatabase(databaseOf(statement, running), statement.options, running);
    case 'CHECKCONSTRAINTS':
      return checkConstraints(statement, running);
    case 'CHECKIDENT':
      return yield* checkIdentity(statement, running);
    case 'SHRINKDATABASE':
      return yield* shrink(databaseOf(statement, running), running);
    default:
      throw new SqlError(
        2526,
        `Incorrect DBCC statement. Check the documentation for the correct DBCC syntax and options.`,
      );
  }
}

/** Findings are errors, unless they are asked for as a table. */
function* checkDatabase(
  { path, name }: OpenDatabase,
  options: string[],
  { server, context }: Running,
): Waiting {
  const findings = yield* findDamage(path, 'integrity_check', server.threads);
  if (!findings.length) return;
  if (options.includes('TABLERESULTS')) {
    context.output.columns([whole('Error'), whole('Level'), whole('State'), text('MessageText', 4000)]);
    for (const finding of findings) context.output.row([8928n, 16n, 1n, finding]);
    context.output.done(findings.length);
    return;
  }
  throw new SqlError(
    8990,
    `CHECKDB found 0 allocation errors and ${findings.length} consistency errors in database '${name}'.`,
    16,
    findings.slice(0, 20).map((finding) => new SqlError(8928, finding)),
  );
}

function checkConstraints(statement: Dbcc, { context }: Running): void {
  const violations = constraintViolations(nameOf(statement.arguments[0]), context);
  if (!violations.length) return;
  context.output.columns([text('Table', 257), text('Constraint', 257), text('Where', 4000)]);
  for (const { table, constraint, where } of violations) context.output.row([table, constraint, where]);
  context.output.done(violations.length);
}

function* checkIdentity(statement: Dbcc, running: Running): Waiting {
  const { context, transactions } = running;
  const written = nameOf(statement.arguments[0]) ?? '';
  const table = findObject({ at: statement.at, parts: nameParts(written) }, context);
  if (table?.kind !== 'table') {
    throw new SqlError(
      2501,
      `Cannot find a table or object with the name "${written}". Check the system catalog.`,
    );
  }
  if (!table.columns.some((column) => column.identity)) {
    throw new SqlError(7997, `'${table.name}' does not contain an identity column.`);
  }
  const value = statement.arguments[1];
  if (!statement.words.includes('RESEED') || !value) return;
  const wanted = planValue(value, context, { name: 'bigint' }).value(context);
  yield* transactions.write([context.database], context.session.lockTimeout, () =>
    reseed(context, table, BigInt(wanted as bigint)),
  );
}

function* shrink(database: OpenDatabase, running: Running): Waiting {
  const { transactions } = running;
  if (transactions.number !== 0n) {
    throw new SqlError(226, 'DBCC SHRINKDATABASE statement not allowed within multi-statement transaction.');
  }
  yield* transactions.alone(database, running.context.session.lockTimeout, () => {
    database.sqlite.exec('vacuum main');
    emptyLog(database.sqlite);
  });
}
