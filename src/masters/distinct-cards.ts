/** What documents couldn't tell apart, no card may be called. */
import type { SqlServerClient } from '../data/server/client.ts';
import { findConfusion, type CardNames } from '../shared/meant-cards.ts';
import { cleanText } from '../shared/values.ts';

interface NamedTable {
  table: string;
  number: string;
  name: string;
}

/** `refusal` says it of the field that is taken and of the card that has it. */
export async function refuseConfusion(
  client: SqlServerClient,
  { table, number, name }: NamedTable,
  card: CardNames,
  before: Pick<CardNames, 'number' | 'name'> | null,
  refusal: (field: 'number' | 'name', other: CardNames) => string,
): Promise<void> {
  if (before && before.number === card.number && before.name === card.name) return;
  const { rows } = await client.query(
    `SELECT id, ${number} AS number, ${name} AS name FROM ${table} ORDER BY id`,
  );
  const others = rows.map((row) => ({
    id: Number(row.id),
    number: cleanText(row.number),
    name: cleanText(row.name),
  }));
  const confusion = findConfusion(card, before, others);
  if (confusion) throw new Error(refusal(confusion.field, confusion.other));
}
