/**
 * What the program's own windows ask of the lists of documents. Without `show` and `forOrder` the answer
 * is the whole list with its lines: of 50,000 invoices that is 290 MB.
 */

import type { LeftOfInvoice, ReturnableAmounts } from '../shared/documents/returned-lines.ts';
import type { BridgeResult } from './forms.ts';

export interface DocumentListOptions {
  /** The host always reads the database. */
  force?: boolean;
  /**
   * One record or none, with the count of all and its position, which is count + 1 for none. The id wins over the
   * number, and the position counts where neither is found. `{}` answers the count alone. Of the number of an invoice the
   * digits are enough.
   */
  show?: { id?: string; number?: string; position?: number };
  /** With `show`, of purchases and sales: what their returns have taken back already, except this one. */
  returned?: { exceptId: string | null };
  /**
   * Of purchases and sales: the newest that this order can be linked to, since no other order is. The text is part of
   * their number, party or currency.
   */
  forOrder?: { id: number; search: string };
}

/** What returns have taken back of one line of their source. */
export interface ReturnedOfLine extends ReturnableAmounts {
  sourceLineId: number;
}

/** What a list answers beside its records when it was asked for less than all. */
export interface DocumentListExtras {
  position?: number;
  returned?: ReturnedOfLine[];
  /** With `returned`: of its amounts. */
  left?: LeftOfInvoice;
}

/** The records stand under the kind's own key. */
export type DocumentListResult<Key extends string, Item> = BridgeResult<
  { count: number; loading?: false } & Record<Key, Item[]> & DocumentListExtras
>;
