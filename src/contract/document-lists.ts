/**
 * What the program's own windows ask of the lists of documents. Without `show` and `forOrder` the answer
 * is the whole list with its lines: of 50,000 invoices that is 290 MB.
 */

import type { BridgeResult } from './forms.ts';

export interface DocumentListOptions {
  /** The host always reads the database. */
  force?: boolean;
  /**
   * One record or none, with the count of all and its position, which is count + 1 for none. The id wins over the
   * number, and the position counts where neither is found. `{}` answers the count alone.
   */
  show?: { id?: string; number?: string; position?: number };
  /**
   * Of purchases and sales: the newest that this order can be linked to, since no other order is. The text is part of
   * their number, party or currency.
   */
  forOrder?: { id: number; search: string };
}

/** What a list answers beside its records when it was asked for less than all. */
export interface DocumentListExtras {
  position?: number;
}

/** The records stand under the kind's own key. */
export type DocumentListResult<Key extends string, Item> = BridgeResult<
  { count: number; loading?: false } & Record<Key, Item[]> & DocumentListExtras
>;
