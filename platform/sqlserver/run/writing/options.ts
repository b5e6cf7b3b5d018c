/** A table with a filtered index accepts writes only under the options that the index was made with. */
import type { TableInfo } from '../../check/catalogue.ts';
import type { CompileContext } from '../../context.ts';
import { SqlError } from '../../types.ts';

/**
 * The order here is the order in which the error text names the options.
 */
const mustBeOn = [
  'ANSI_NULLS',
  'QUOTED_IDENTIFIER',
  'ANSI_PADDING',
  'ANSI_WARNINGS',
  'CONCAT_NULL_YIELDS_NULL',
  'ARITHABORT',
];

/**
 * `session.options` holds the options that are on. NUMERIC_ROUNDABORT is the reverse case and must
 * be absent. With ARITHABORT off and NUMERIC_ROUNDABORT on, the message lists 'ARITHABORT,
 * NUMERIC_ROUNDABORT'.
 */
export function assertIndexOptions(verb: string, { session }: CompileContext): void {
  const wrong = mustBeOn.filter((option) => !session.options.has(option));
  if (session.options.has('NUMERIC_ROUNDABORT')) wrong.push('NUMERIC_ROUNDABORT');
  if (wrong.length === 0) return;
  throw new SqlError(
    1934,
    `${verb} failed because the following SET options have incorrect settings: '${wrong.join(', ')}'. Verify that SET options are correct for use with indexed views and/or indexes on computed columns and/or filtered indexes and/or query notifications and/or XML data type methods and/or spatial index operations.`,
  );
}

/**
 * A null `filterText` marks an index without a filter. One filtered index is enough to bring in
 * the check, whichever columns are written.
 */
export function assertWritable(table: TableInfo, verb: string, context: CompileContext): void {
  if (table.indexes.some((index) => index.filterText !== null)) assertIndexOptions(verb, context);
}
