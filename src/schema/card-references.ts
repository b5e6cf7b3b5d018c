/** Where rows keep the key of a card, and beside it what the card is called: read from the tables themselves. */
import { accountCards } from './accounts.ts';
import type { Table } from './engine/form.ts';
import { materials, warehouses } from './inventory-masters.ts';

export interface CardReference {
  table: string;
  id: string;
  /** The column with the name; null where the id stands alone. */
  text: string | null;
  /** The table of the documents to which the row belongs. */
  documents: string;
  /** Rows that are worked out from documents, or go with the card, hold back no deletion. */
  holdsBack: boolean;
}

/** Invoices name their customer or supplier by the bare name. All others keep an account's number too: "131 - الصندوق". */
export const namesParty = ({ id }: Pick<CardReference, 'id'>): boolean => id === 'party_account_id';

/** How the text beside a key may be called. */
const textNames = (id: string): string[] =>
  namesParty({ id })
    ? ['supplier_name', 'customer_name']
    : [
        id.replace(/_id$/, '_name'),
        id.replace(/_id$/, '_label'),
        id.replace(/material_id$/, 'item_name'),
      ].filter((name) => name !== id);

const ownerOf = ({ name, columns }: Table): string =>
  Object.values(columns)
    .map(({ facts }) => facts)
    .filter(({ onDelete, required }) => onDelete === 'CASCADE' && required)
    .map(({ references }) => (typeof references === 'object' ? references.name : name))[0] ?? name;

/** Every column of these tables that holds the key of such a card. */
export const findReferences = (tables: readonly Table[], cards: Table): CardReference[] =>
  tables.flatMap((table) =>
    Object.entries(table.columns).flatMap(([id, { facts }]): CardReference[] => {
      const target = facts.references ?? facts.standsFor;
      if (typeof target !== 'object' || target.name !== cards.name) return [];
      return [
        {
          table: table.name,
          id,
          text: textNames(id).find((name) => name in table.columns) ?? null,
          documents: ownerOf(table),
          holdsBack: facts.references !== undefined && facts.onDelete === undefined && !facts.primaryKey,
        },
      ];
    }),
  );

const nameColumns = [
  [accountCards, 'account_name'],
  [materials, 'material_name'],
  [warehouses, 'warehouse_name'],
] as const;

/**
 * Earlier versions left some rows with the old name when a card was renamed or renumbered. Such a document can't be saved
 * again, or takes whatever card bears that name today.
 */
export const nameCardsAnew = (tables: readonly Table[]): string[] =>
  nameColumns.flatMap(([cards, name]) =>
    findReferences(tables, cards)
      .filter(({ text }) => text !== null)
      .map((reference) => {
        const { table, id, text } = reference;
        const called =
          cards === accountCards && !namesParty(reference)
            ? `CAST(CONCAT(c.account_number, N' - ', c.account_name) AS NVARCHAR(255))`
            : `c.${name}`;
        return `UPDATE r SET ${text} = ${called}
FROM dbo.${table} AS r INNER JOIN dbo.${cards.name} AS c ON c.id = r.${id}
WHERE r.${text} <> ${called} AND r.${text} <> c.${name};`;
      }),
  );
