/** Values brought to the type that a comparison or a column needs. */
import { convertSql, keySql } from '../run/functions/sql.ts';
import type { Condition } from '../tree/nodes.ts';
import type { SqlType } from '../types.ts';
import type { Checked } from './scope.ts';
import { assertConverts, commonType, sameType } from './types.ts';

type Comparison = Extract<Condition, { kind: 'compare' }>['operator'];

/** The value as another type, as the server converts without being asked: 206 or 257 where it would not. */
export function convertTo(
  value: Checked,
  type: SqlType,
  storing?: { table: string; column: string },
): Checked {
  if (value.type === null) return { ...value, type };
  assertConverts(value.type, type, 'implicit');
  if (!storing && sameType(value.type, type)) return value;
  return { type, nullable: value.nullable, sql: convertSql(value.sql, value.type, type, { storing }) };
}

/** What to compare, sort and group a value by. */
export function key(value: Checked): string {
  return value.type ? keySql(value.sql, value.type) : value.sql;
}

export function comparison(operator: Comparison, left: Checked, right: Checked): string {
  const type = comparedType(left, right);
  return `(${comparedBy(left, type)} ${operator} ${comparedBy(right, type)})`;
}

/** The type in which two values are compared; null when neither has one. */
export function comparedType(left: Checked, right: Checked): SqlType | null {
  if (!left.type || !right.type) return left.type ?? right.type;
  if (sameType(left.type, right.type)) return left.type;
  return commonType([left.type, right.type]);
}

export function comparedBy(value: Checked, type: SqlType | null): string {
  return type ? key(convertTo(value, type)) : value.sql;
}

export function textSql(value: string): string {
  if (value.includes('\0')) return `cast(x'${Buffer.from(value, 'utf8').toString('hex')}' as text)`;
  return `'${value.replaceAll("'", "''")}'`;
}
