/**
 * Lines name their unit by a text, and the material's card knows its factor. A unit that gets another name on the card
 * takes the lines along: otherwise two cartons of twelve would count as two pieces.
 */
import type { MaterialCard } from '../contract/records.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { normalizeKeyText } from '../shared/lookup.ts';
import { findRenamedUnits, normalizeUnitName, readUnitFactors } from '../shared/stock/units.ts';
import { cleanText } from '../shared/values.ts';
import { namedMaterials, nameDocuments } from './stock-references.ts';
import { existingReferences } from './references.ts';

interface Unit {
  name: string;
  factor: string;
}

const unitsOf = (card: MaterialCard): Unit[] => [
  { name: card.unitName, factor: '1' },
  { name: card.unit2Name, factor: card.unit2Factor },
  { name: card.unit3Name, factor: card.unit3Factor },
];

// ── units that documents use ─────────────────────────────────────────────────────────────────────────────────

interface UsedUnit {
  name: string;
  /** As a refusal calls the documents. */
  documents: string;
}

async function readUsedUnits(client: SqlServerClient, card: MaterialCard): Promise<UsedUnit[]> {
  const places = await existingReferences(client, namedMaterials);
  const { recordsets } = await client.query<{ name: string | null }>(
    places
      .map(
        ({ table, id, text, unit }) => `SELECT DISTINCT ${unit} AS name FROM ${table}
WHERE ${id} = $1 OR (${id} IS NULL AND ${text} IN ($2, $3))`,
      )
      .join(';\n'),
    [card.id, card.materialName, card.materialNumber],
  );
  return places.flatMap((place, index) =>
    (recordsets[index] ?? []).map(({ name }) => ({
      name: cleanText(name),
      documents: nameDocuments(place),
    })),
  );
}

/** Of the used units those that the card no longer has, and those with another factor. */
function findChangedUnits(before: MaterialCard, after: MaterialCard, used: readonly UsedUnit[]) {
  const [old, now] = [readUnitFactors(before), readUnitFactors(after)];
  const renamed = findRenamedUnits(before, after);
  const known = used.filter(
    ({ name }) => old.has(normalizeKeyText(name)) && !renamed.has(normalizeUnitName(name)),
  );
  const factorIn = (factors: ReadonlyMap<string, number>, { name }: UsedUnit) =>
    factors.get(normalizeKeyText(name));
  return {
    missing: known.filter((unit) => factorIn(now, unit) === undefined),
    recounted: known.filter((unit) => factorIn(now, unit) !== factorIn(old, unit)),
  };
}

/** Without its factor a carton would count as one piece. */
export async function assertUsedUnitsStay(
  client: SqlServerClient,
  before: MaterialCard,
  after: MaterialCard,
): Promise<void> {
  if (JSON.stringify(unitsOf(before)) === JSON.stringify(unitsOf(after))) return;
  const [unit] = findChangedUnits(before, after, await readUsedUnits(client, before)).missing;
  if (!unit) return;
  throw new Error(`الوحدة "${unit.name}" مستخدمة في ${unit.documents}، لذلك لا يمكن حذفها من بطاقة المادة.`);
}

/** The units by which documents would count other quantities than before, if the card were saved like this. */
export async function findRecountedUnits(
  client: SqlServerClient,
  before: MaterialCard,
  after: MaterialCard,
): Promise<string[]> {
  const { recounted, missing } = findChangedUnits(before, after, await readUsedUnits(client, before));
  // A save refuses these by itself.
  return missing.length ? [] : [...new Set(recounted.map(({ name }) => name))];
}

// ── renaming ─────────────────────────────────────────────────────────────────────────────────────────────────

export async function renameMaterialUnits(
  client: SqlServerClient,
  before: MaterialCard,
  after: MaterialCard,
): Promise<void> {
  const renamed = findRenamedUnits(before, after);
  if (renamed.size === 0) return;
  const names = [before.materialName, before.materialNumber];
  for (const { table, id, text, unit } of await existingReferences(client, namedMaterials)) {
    const ofMaterial = `(${id} = $1 OR (${id} IS NULL AND ${text} = ANY($2::text[])))`;
    await renameIn(client, renamed, { table, unit, ofMaterial, given: [after.id, names] });
  }
  // Remembered prices: one for each customer and unit. What stands under the new name is older than the unit itself.
  await client.query(
    `DELETE FROM material_customer_prices WHERE material_id = $1 AND unit_name = ANY($2::text[])`,
    [after.id, [...renamed.values()]],
  );
  for (const table of ['material_customer_prices', 'invoice_price_observations']) {
    await renameIn(client, renamed, {
      table,
      unit: 'unit_name',
      ofMaterial: 'material_id = $1',
      given: [after.id],
    });
  }
}

interface UnitColumn {
  table: string;
  unit: string;
  ofMaterial: string;
  given: unknown[];
}

/** People write one unit in many ways, so the written ones are compared here. */
async function renameIn(
  client: SqlServerClient,
  renamed: ReadonlyMap<string, string>,
  { table, unit, ofMaterial, given }: UnitColumn,
): Promise<void> {
  const { rows } = await client.query<{ unit: string | null }>(
    `SELECT DISTINCT ${unit} AS unit FROM ${table} WHERE ${ofMaterial}`,
    given,
  );
  for (const { unit: written } of rows) {
    const name = renamed.get(normalizeUnitName(written));
    if (!name) continue;
    const place = given.length + 1;
    await client.query(
      `UPDATE ${table} SET ${unit} = $${place} WHERE ${ofMaterial} AND COALESCE(${unit}, N'') = $${place + 1}`,
      [...given, name, written ?? ''],
    );
  }
}
