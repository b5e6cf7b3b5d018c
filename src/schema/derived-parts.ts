/**
 * What the program remembers of the rows that it derives from documents: for each part of them, such as the costing,
 * at which counts of changes its source tables stood when the part was known to agree with them.
 */
import { bigint, bit, int, table, text } from './engine/form.ts';

export const derivedParts = table('morvane_derived_parts', {
  part: text(40).primaryKey(),
  is_proven: bit().default(false),
  /** Of the last look at the whole part: an older one that ends now proves nothing. */
  run_id: text(36).default(''),
  /** The number of the rules under which it was looked at. */
  rules: int().default(0),
});

export const derivedPartTables = table(
  'morvane_derived_part_tables',
  {
    part: text(40).required(),
    table_name: text(128).required(),
    /** Below zero: something changed that nobody has looked at. */
    seen_version: bigint().default(0),
  },
  { primaryKey: { columns: ['part', 'table_name'] } },
);
