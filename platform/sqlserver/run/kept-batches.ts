/** Compiled batches, kept by their text and the types of their parameters until the schema changes. */
import type { OpenDatabase, Variable } from '../context.ts';
import { forsakeTables } from '../transactions.ts';
import type { Statement } from '../tree/nodes.ts';
import { parseBatch } from '../tree/parse.ts';
import { someNode } from '../tree/walk.ts';
import type { Parameter } from '../types.ts';
import { compileStatements, type CompiledBatch } from './compile.ts';
import type { ContextParts } from './running.ts';

const keptBatches = new WeakMap<OpenDatabase, Map<string, CompiledBatch>>();
const mostKept = 3000;
const longestKept = 50_000;

const typeKey = ({ name, type }: Parameter): string =>
  `${name}:${type.name}${'length' in type ? type.length : ''}${'scale' in type ? `${type.precision},${type.scale}` : ''}`;

/**
 * The driver declares each text as long as it happens to be. Only what keeps the length needs it; for all other
 * batches a parameter of any length is the same.
 */
function ofAnyLength(parameter: Parameter): Parameter {
  const { type } = parameter;
  return type.name === 'nvarchar' && type.length !== 'max'
    ? { ...parameter, type: { ...type, length: 4000 } }
    : parameter;
}

function keepsLengths(statements: Statement[], parameters: Parameter[]): boolean {
  const texts = parameters.filter((one) => ofAnyLength(one) !== one).map((one) => one.name.toLowerCase());
  if (!texts.length) return false;
  return someNode(statements, (node) => {
    const { kind, name, variable, into } = node as {
      kind?: string;
      name?: unknown;
      variable?: string;
      into?: unknown;
    };
    if (kind === 'select') return Boolean(into);
    const assigned = kind === 'set-variable' ? name : kind === 'assign' ? variable : null;
    return typeof assigned === 'string' && texts.includes(assigned.toLowerCase());
  });
}

const keyOf = (text: string, parameters: Parameter[]): string =>
  `${text}\0${parameters.map(ofAnyLength).map(typeKey).join()}`;

export const variableMap = (parameters: Parameter[]): Map<string, Variable> =>
  new Map(parameters.map((one) => [one.name.toLowerCase(), { ...one }]));

export function compileBatch(text: string, parameters: Parameter[], parts: ContextParts): CompiledBatch {
  const { database } = parts;
  const kept = keptBatches.get(database);
  const key = keyOf(text, parameters);
  const known = kept?.get(key);
  if (known?.version === database.catalogue.version) {
    if (known.tables.length) kept!.delete(key);
    return known;
  }
  if (known) forsakeBatch(key, database);
  const { statements } = parseBatch(text);
  const exact = keepsLengths(statements, parameters);
  const variables = variableMap(exact ? parameters : parameters.map(ofAnyLength));
  const compiled = compileStatements(statements, { ...parts, variables });
  // A #table means another table in each session.
  if (exact || text.length > longestKept || text.includes('#')) compiled.kept = false;
  if (compiled.kept && !compiled.tables.length) keepBatch(compiled, key, database);
  return compiled;
}

function keepBatch(compiled: CompiledBatch, key: string, database: OpenDatabase): void {
  let kept = keptBatches.get(database);
  if (!kept) keptBatches.set(database, (kept = new Map<string, CompiledBatch>()));
  if (kept.has(key)) forsakeBatch(key, database);
  if (kept.size >= mostKept) forsakeBatch(kept.keys().next().value!, database);
  kept.set(key, compiled);
}

function forsakeBatch(key: string, database: OpenDatabase): void {
  const kept = keptBatches.get(database)!;
  forsakeTables(database, kept.get(key)!.tables);
  kept.delete(key);
}

/** A batch with table variables was taken out while it ran, since they are its own. */
export function giveBack(
  compiled: CompiledBatch,
  text: string,
  parameters: Parameter[],
  database: OpenDatabase,
): void {
  if (!compiled.tables.length) return;
  if (compiled.kept) keepBatch(compiled, keyOf(text, parameters), database);
  else forsakeTables(database, compiled.tables);
}
