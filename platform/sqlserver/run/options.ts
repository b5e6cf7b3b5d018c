/** SET options of a session. */
import { findObject, nameParts } from '../check/names.ts';
import type { ExecutionContext } from '../context.ts';
import type { FlowStatement } from '../tree/nodes.ts';
import { SqlError } from '../types.ts';

/** Otherwise a real server would read the same statements in another way; here they have this meaning only. */
const onlyAs: Record<string, string> = {
  ANSI_NULLS: 'ON',
  CONCAT_NULL_YIELDS_NULL: 'ON',
  QUOTED_IDENTIFIER: 'ON',
  IMPLICIT_TRANSACTIONS: 'OFF',
  DATEFORMAT: 'MDY',
  LANGUAGE: 'US_ENGLISH',
};

/**
 * Options are applied in the order written, so if one of several is refused, those before it stay
 * set.
 */
export function setOption(
  { names, value }: Extract<FlowStatement, { kind: 'set-option' }>,
  context: ExecutionContext,
): void {
  const { session } = context;
  context.rowCount = 0n;
  if (names[0] === 'IDENTITY_INSERT') return setIdentityInsert(names[1]!, value === 'ON', context);
  if (names[0] === 'LOCK_TIMEOUT') {
    session.lockTimeout = Number(value);
    return;
  }
  for (const name of names) {
    // An option that isn't in `onlyAs` is compared with its own value and so passes. `ANSI_NULLS
    // OFF` differs from `ON` and throws.
    if ((onlyAs[name] ?? value) !== value) {
      throw new SqlError(102, `SET ${name} ${value} is not supported: only ${onlyAs[name]} is.`, 15);
    }
    if (name === 'NOCOUNT') session.nocount = value === 'ON';
    else if (value === 'ON') session.options.add(name);
    else session.options.delete(name);
  }
}

function setIdentityInsert(written: string, on: boolean, context: ExecutionContext): void {
  const { session } = context;
  const table = findObject({ at: 0, parts: nameParts(written) }, context);
  if (table?.kind !== 'table') {
    throw new SqlError(
      1088,
      `Cannot find the object "${written}" because it does not exist or you do not have permissions.`,
    );
  }
  // Lower case, so that the same table is recognised however a statement spells it.
  const full = `${table.database}.${table.name}`.toLowerCase();
  if (!table.columns.some((column) => column.identity)) {
    throw new SqlError(
      8106,
      `Table '${table.name}' does not have the identity property. Cannot perform SET operation.`,
    );
  }
  if (!on) {
    // OFF for a table that isn't the current one changes nothing and is no error.
    if (session.identityInsert === full) session.identityInsert = null;
    return;
  }
  // A session holds one such table at a time. ON for the same table again passes; another table
  // has to wait until the first is set to OFF.
  if (session.identityInsert !== null && session.identityInsert !== full) {
    const [database, other] = session.identityInsert.split('.');
    throw new SqlError(
      8107,
      `IDENTITY_INSERT is already ON for table '${database}.dbo.${other}'. Cannot perform SET operation for table '${table.name}'.`,
    );
  }
  session.identityInsert = full;
}
