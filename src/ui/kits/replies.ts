/** Answers of the host in the one form that the kits take, whatever key their records stand under. */

import type { RefusedPlace, StockShortage } from '../../contract/forms.ts';

export interface Reply<Value> {
  ok: boolean;
  error?: string;
  /** The user has read of the failure already. */
  nativeAlertShown?: boolean;
  /** Others have saved or deleted the record since it was read: nothing was saved. */
  changedByOthers?: 'changed' | 'deleted';
  shortage?: StockShortage;
  place?: RefusedPlace;
  value?: Value | null;
}

interface Answer {
  ok: boolean;
  error?: string;
  nativeAlertShown?: boolean;
  changedByOthers?: 'changed' | 'deleted';
  shortage?: StockShortage;
  place?: RefusedPlace;
}

/** `replyOf(ask('listWarehouseCards'), 'warehouses')` */
export async function replyOf<Given extends Answer, Key extends keyof Given>(
  request: Promise<Given>,
  key: Key,
): Promise<Reply<NonNullable<Given[Key]>>> {
  const answer = await request;
  return { ...answer, value: answer[key] as NonNullable<Given[Key]> | null };
}
