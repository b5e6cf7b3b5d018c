/** Cards that got another name or number since this window has read them: what is typed goes on meaning them. */

import { useEffect, useEffectEvent } from 'react';
import type { AccountCard, MaterialCard, WarehouseCard } from '../contract/records.ts';
import { cardLabel } from '../shared/lookup.ts';
import { findRenamedUnits, normalizeUnitName } from '../shared/stock/units.ts';
import { cleanText } from '../shared/values.ts';

/** Every text by which documents name a card. */
const texts = {
  account: ({ accountNumber, accountName }: AccountCard) => [
    cleanText(accountName),
    cardLabel(accountNumber, accountName),
    cleanText(accountNumber),
  ],
  warehouse: ({ warehouseNumber, warehouseName }: WarehouseCard) => [
    cleanText(warehouseName),
    cardLabel(warehouseNumber, warehouseName),
  ],
  material: ({ materialName }: MaterialCard) => [cleanText(materialName)],
};

type CardKind = keyof typeof texts;
type CardOf<Kind extends CardKind> = Parameters<(typeof texts)[Kind]>[0];

export interface RenamedCard {
  /** A unit goes by the id of its material. */
  kind: CardKind | 'unit';
  id: string;
  from: string;
  to: string;
}

export function findRenamed<Kind extends CardKind>(
  kind: Kind,
  before: readonly CardOf<Kind>[],
  now: readonly CardOf<Kind>[],
): RenamedCard[] {
  const textsOf = texts[kind] as (card: CardOf<Kind>) => string[];
  const known = new Map(before.map((card) => [card.id, card]));
  return now.flatMap((card) => {
    const old = known.get(card.id);
    if (!old || old === card) return [];
    const id = String(card.id);
    const names = textsOf(card);
    const renamed: RenamedCard[] = textsOf(old).flatMap((from, index) => {
      const to = names[index]!;
      return from && to && from !== to ? [{ kind, id, from, to }] : [];
    });
    const units = kind === 'material' ? [...findRenamedUnits(old, card)] : [];
    return [...renamed, ...units.map(([from, to]): RenamedCard => ({ kind: 'unit', id, from, to }))];
  });
}

/** The fields of all documents that name a card, and beside which field stands its id. */
const fields: Record<string, { kind: RenamedCard['kind']; id?: string }> = {
  supplier: { kind: 'account', id: 'partyAccountId' },
  account: { kind: 'account', id: 'accountId' },
  counterAccount: { kind: 'account', id: 'counterAccountId' },
  cashAccountName: { kind: 'account', id: 'cashAccountId' },
  cashAccount: { kind: 'account', id: 'cashAccountId' },
  warehouseName: { kind: 'warehouse', id: 'warehouseId' },
  fromWarehouseName: { kind: 'warehouse', id: 'fromWarehouseId' },
  toWarehouseName: { kind: 'warehouse', id: 'toWarehouseId' },
  inputWarehouseName: { kind: 'warehouse', id: 'inputWarehouseId' },
  outputWarehouseName: { kind: 'warehouse', id: 'outputWarehouseId' },
  warehouse: { kind: 'warehouse', id: 'warehouseId' },
  item: { kind: 'material', id: 'materialId' },
  unit: { kind: 'unit', id: 'materialId' },
};

/** The same form, or line of it, where it names none of them. */
export function withRenamed<Form extends object>(form: Form, renamed: readonly RenamedCard[]): Form {
  const values = form as Record<string, unknown>;
  const changes: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(values)) {
    if (Array.isArray(value)) {
      const rows = value.map((row: unknown) =>
        row && typeof row === 'object' ? withRenamed(row, renamed) : row,
      );
      if (rows.some((row, index) => row !== value[index])) changes[name] = rows;
    } else if (typeof value === 'string' && Object.hasOwn(fields, name)) {
      const { kind, id: idField = '' } = fields[name]!;
      const id = cleanText(values[idField]);
      const isMeant = (card: RenamedCard) =>
        kind === 'unit'
          ? card.from === normalizeUnitName(value) && id === card.id
          : card.from === value.trim() && (id === '' || id === card.id);
      const card = renamed.find((card) => card.kind === kind && isMeant(card));
      if (card) changes[name] = card.to;
    }
  }
  return Object.keys(changes).length ? { ...form, ...changes } : form;
}

/** By each text that means one card alone, its id. */
const ids: { [Kind in CardKind]?: Map<string, string> } = { account: new Map(), warehouse: new Map() };

function keepIds<Kind extends CardKind>(kind: Kind, cards: readonly CardOf<Kind>[]): void {
  const known = ids[kind];
  if (!known) return; // a line has that of its material from the start
  known.clear();
  const textsOf = texts[kind] as (card: CardOf<Kind>) => string[];
  for (const card of cards) {
    for (const text of new Set(textsOf(card))) known.set(text, known.has(text) ? '' : String(card.id));
  }
}

/** Others may rename a card before the document that names it is saved: its id goes along. */
export function withCardIds<Form extends object>(form: Form): Form {
  const values = form as Record<string, unknown>;
  const changes: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(values)) {
    if (name === 'rows' && Array.isArray(value)) changes[name] = value.map((row: object) => withCardIds(row));
    const { kind, id: idField } = fields[name] ?? {};
    const id = kind && kind !== 'unit' && ids[kind]?.get(cleanText(value));
    if (id && idField && !values[idField]) changes[idField] = id;
  }
  return { ...form, ...changes };
}

type Listener = (renamed: readonly RenamedCard[]) => void;
const listeners = new Set<Listener>();

/** Whoever keeps a list of cards tells what the new one says otherwise. */
export function tellRenamed<Kind extends CardKind>(
  kind: Kind,
  before: readonly CardOf<Kind>[],
  now: readonly CardOf<Kind>[],
): void {
  keepIds(kind, now);
  const renamed = findRenamed(kind, before, now);
  if (renamed.length) for (const listener of listeners) listener(renamed);
}

export function useRenamedCards(react: Listener): void {
  const listener = useEffectEvent(react);
  useEffect(() => {
    const own: Listener = (renamed) => listener(renamed);
    listeners.add(own);
    return () => void listeners.delete(own);
  }, []);
}
