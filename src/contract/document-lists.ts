/**
 * What the program's own windows ask of the lists of documents. Without any of `show`, `stock`, `holding` and
 * `forOrder` the answer is the whole list with its lines: of 50,000 invoices that is 290 MB.
 */

import type { BridgeResult } from './forms.ts';

export interface MaterialName {
  id: number | string | null;
  name: string;
}

export interface DocumentListOptions {
  /** The host always reads the database. */
  force?: boolean;
  /**
   * One record or none, with the count of all and its position, which is count + 1 for none. The id wins over the
   * number, and the position counts where neither is found. `{}` answers the count alone.
   */
  show?: { id?: string; number?: string; position?: number };
  /** What came in less what went out, by material and unit, of the posted documents that move stock. */
  stock?: { materials: readonly MaterialName[]; warehouseName: string; exceptId?: string };
  /** The documents that hold these materials, with only the lines of these. */
  holding?: readonly MaterialName[];
  /**
   * Of purchases and sales: the newest that this order can be linked to, since no other order is. The text is part of
   * their number, party or currency.
   */
  forOrder?: { id: number; search: string };
}

/** One material in one unit, as `stock` answers it. Units are compared by `normalizeUnitName`. */
export interface StockSum {
  materialId: number | null;
  itemName: string;
  unit: string;
  quantity: number;
}

/** What a list answers beside its records when it was asked for less than all. */
export interface DocumentListExtras {
  position?: number;
  stock?: StockSum[];
}

/** The records stand under the kind's own key. */
export type DocumentListResult<Key extends string, Item> = BridgeResult<
  { count: number; loading?: false } & Record<Key, Item[]> & DocumentListExtras
>;
