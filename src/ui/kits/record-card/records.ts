/** Which record a card shows. Positions 1 to count are the records in the host's order; the next one is the new card. */

import type { Stamped } from '../../../contract/records.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { findConfusion } from '../../../shared/meant-cards.ts';
import { cleanText } from '../../../shared/values.ts';
import { describeMistyped, readTyped } from '../../controls/typed-texts.ts';

export interface Identified extends Stamped {
  id: number;
}

/** A position, or a new card with these fields filled. */
export type Place<Form> = number | Partial<Form>;

export interface Shown<Item, Form> {
  items: readonly Item[];
  positionText: string;
  /** Null on a new card. */
  id: number | null;
  /** Of the stored record that the form was made of. */
  updatedAt: string;
  form: Form;
  /** The form as it was shown: another one has been typed into. */
  untouched: Form;
}

/** What a form takes from a record: its own fields, as texts and flags. */
export function fieldsOf<Form extends object>(item: object, blank: Form): Form {
  const fields = Object.entries(blank).map(([name, empty]) => {
    const value = (item as Record<string, unknown>)[name] ?? empty;
    return [name, typeof empty === 'string' ? String(value) : value];
  });
  return Object.fromEntries(fields) as Form;
}

export function placeIn<Item extends Identified, Form>(
  items: readonly Item[],
  place: Place<Form>,
  toForm: (item: Item) => Form,
  blank: Form,
): Shown<Item, Form> {
  const last = items.length + 1;
  const position =
    typeof place !== 'number' || Number.isNaN(place) ? last : Math.min(last, Math.max(1, place));
  const item = items[position - 1];
  const fields = typeof place === 'object' ? place : {};
  const form = item ? toForm(item) : { ...blank, ...fields };
  return {
    items,
    positionText: String(position),
    id: item?.id ?? null,
    updatedAt: item?.updatedAt ?? '',
    form,
    untouched: form,
  };
}

/** Where the record stands that another window asks for. The first field counts most: `{ id, accountNumber, accountName }`. */
export function positionOf<Item extends object>(
  items: readonly Item[],
  wanted: { [Field in keyof Item]?: unknown },
): number | undefined {
  for (const [field, value] of Object.entries(wanted)) {
    const key = normalizeKey(value);
    const index = items.findIndex((item) => normalizeKey(item[field as keyof Item]) === key);
    if (key !== '' && index >= 0) return index + 1;
  }
  return undefined;
}

/** The saved record in its old place, or behind the others. A new one may have replaced one of the same number. */
export function withSaved<Item extends Identified>(
  items: readonly Item[],
  saved: Item,
  numberOf: (item: Item) => unknown,
): { items: readonly Item[]; position: number } {
  const number = cleanText(numberOf(saved));
  const index = items.findIndex(
    (item) => String(item.id) === String(saved.id) || (number !== '' && cleanText(numberOf(item)) === number),
  );
  return index < 0
    ? { items: [...items, saved], position: items.length + 1 }
    : { items: items.with(index, saved), position: index + 1 };
}

/** The saved form, with what was typed while it was being saved. */
export function keepTyped<Form extends object>(saved: Form, sent: Form, now: Form): Form {
  const typed = Object.entries(now).filter(([name, value]) => value !== sent[name as keyof Form]);
  return { ...saved, ...Object.fromEntries(typed) };
}

/**
 * The same card over a list that was read again: what others changed stands in the fields that nobody typed into. Where both
 * have changed the same field, the card stays as it was, and can't be saved over theirs.
 */
export function withFresh<Item extends Identified, Form extends object>(
  shown: Shown<Item, Form>,
  items: readonly Item[],
  toForm: (item: Item) => Form,
): Omit<Shown<Item, Form>, 'id'> {
  const { id, form, untouched } = shown;
  const positionIn = (list: readonly Item[]) =>
    id === null ? list.length + 1 : list.findIndex((item) => item.id === id) + 1;
  const position = positionIn(items);
  const isTyping = shown.positionText !== String(positionIn(shown.items));
  const positionText = isTyping || position === 0 ? shown.positionText : String(position);
  const item = items[position - 1];
  const fresh = item && toForm(item);
  if (!fresh || isContested(shown, fresh))
    return { items, positionText, updatedAt: shown.updatedAt, form, untouched };
  const { updatedAt } = item;
  if (JSON.stringify(fresh) === JSON.stringify(untouched))
    return { items, positionText, updatedAt, form, untouched };
  return {
    items,
    positionText,
    updatedAt,
    form: form === untouched ? fresh : keepTyped(fresh, untouched, form),
    untouched: fresh,
  };
}

/** Both have changed the same field, each otherwise. */
export const isContested = <Form extends object>(
  { form, untouched }: Pick<Shown<never, Form>, 'form' | 'untouched'>,
  fresh: Form,
): boolean =>
  (Object.keys(fresh) as (keyof Form)[]).some(
    (name) => fresh[name] !== untouched[name] && form[name] !== untouched[name] && form[name] !== fresh[name],
  );

/** Others have saved the shown record since, and their changes don't stand in the form. */
export const isOutdated = ({ items, id, updatedAt }: Shown<Identified, unknown>): boolean =>
  items.some((item) => item.id === id && item.updatedAt !== updatedAt);

/** For the question before a change: whoever has typed a new record over another one sees it. */
export const describeRenaming = (before: unknown, after: unknown): string => {
  const [from, to] = [cleanText(before), cleanText(after)];
  return from === to ? '' : `«${from}» ← «${to}».`;
};

export interface Problem<Form> {
  field: keyof Form;
  message: string;
}

/** What keeps a card from being saved. `others` are the records beside the shown one, `before` is that as it was read. */
export type Check<Item, Form> = (
  form: Form,
  others: readonly Item[],
  before: Form | null,
) => Problem<Form> | undefined;

export const required =
  <Form>(field: keyof Form, message: string): Check<unknown, Form> =>
  (form) =>
    cleanText(form[field]) === '' ? { field, message } : undefined;

/** "12 kg" would be saved as 12, and "1.250.000" as 1.25. */
export const numeric =
  <Form>(field: keyof Form): Check<unknown, Form> =>
  (form) => {
    const text = cleanText(form[field]);
    if (readTyped('amount', text) !== null) return undefined;
    return { field, message: describeMistyped({ text, reads: 'amount' }) };
  };

interface NameFields<Field> {
  number: Field;
  name: Field;
}

/** A number or a name that documents couldn't tell from that of another card. */
export const distinct =
  <Item extends Identified, Field extends keyof Item & string>(
    fields: NameFields<Field>,
    checked: keyof NameFields<Field>,
    message: (other: Item) => string,
  ): Check<Item, Record<Field, unknown>> =>
  (form, others, before) => {
    const namesOf = (card: Record<Field, unknown>) => ({
      number: cleanText(card[fields.number]),
      name: cleanText(card[fields.name]),
    });
    const confusion = findConfusion(
      { id: null, ...namesOf(form) },
      before && namesOf(before),
      others.map((item) => ({ id: item.id, item, ...namesOf(item) })),
    );
    return confusion?.field === checked
      ? { field: fields[checked], message: message(confusion.other.item) }
      : undefined;
  };
