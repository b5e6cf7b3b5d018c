/** Compiled batches, kept by their text and the types of their parameters until the schema changes. */
import type { OpenDatabase, Variable } from '../context.ts';
import { forsakeTables } from '../transactions.ts';
import type { Statement } from '../tree/nodes.ts';
import { parseBatch } from '../tree/parse.ts';
import { someNode } from '../tree/walk.ts';
import type { Parameter } from '../types.ts';
import { compileStatements, type CompiledBatch } from './compile.ts';
import type { ContextParts } from './running.ts';

interface Kept {
  /** The one longest unused comes first. */
  batches: Map<string, CompiledBatch>;
  size: number;
}

const keptBatches = new WeakMap<OpenDatabase, Kept>();
const longestKept = 50_000;
/** Letters of all keys together, in memory up to 150 MB. Lists of ids differ in length and are each a batch. */
const mostKept = 3_000_000;
/** What a batch costs beside its letters. */
const sizeOf = (key: string): number => key.length + 700;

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
  const known = kept?.batches.get(key);
  if (known?.version === database.catalogue.version) {
    takeOut(key, kept!);
    if (!known.tables.length) putIn(known, key, kept!);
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

function putIn(compiled: CompiledBatch, key: string, kept: Kept): void {
  kept.batches.set(key, compiled);
  kept.size += sizeOf(key);
}

function takeOut(key: string, kept: Kept): void {
  kept.batches.delete(key);
  kept.size -= sizeOf(key);
}

function keepBatch(compiled: CompiledBatch, key: string, database: OpenDatabase): void {
  let kept = keptBatches.get(database);
  if (!kept) keptBatches.set(database, (kept = { batches: new Map(), size: 0 }));
  if (kept.batches.has(key)) forsakeBatch(key, database);
  putIn(compiled, key, kept);
  while (kept.size > mostKept) forsakeBatch(kept.batches.keys().next().value!, database);
}

function forsakeBatch(key: string, database: OpenDatabase): void {
  const kept = keptBatches.get(database)!;
  forsakeTables(database, kept.batches.get(key)!.tables);
  takeOut(key, kept);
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
