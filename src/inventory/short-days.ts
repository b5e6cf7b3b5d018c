/**
 * A day is replayed by kinds of movements, so that a sale typed in the morning can take what is produced in the afternoon. Goods
 * that came back or were made can leave again on the same day only in the order in which all that was typed.
 */
import { compareInventoryEvents, STOCK_SOURCE_TYPES, type StockCostEvent } from './stock-events.ts';

interface Replayed {
  event: StockCostEvent;
  quantityDelta: number;
  balanceQuantity: number;
}

/** Less than a millionth comes from rounding. */
export const LEAST_SHORTAGE = 0.000001;

/** Openings and purchases stay in front. */
const byTyping = (event: StockCostEvent): StockCostEvent =>
  (event.sourcePriority ?? 0) > STOCK_SOURCE_TYPES.purchase.priority
    ? { ...event, sourcePriority: STOCK_SOURCE_TYPES.transfer_out.priority }
    : event;

/** The events of days that run short, as they are to be sorted instead, where less is missing then. */
export function orderShortDays(movements: readonly Replayed[]): ReadonlyMap<StockCostEvent, StockCostEvent> {
  const ordered = new Map<StockCostEvent, StockCostEvent>();
  const short = movements.filter(({ balanceQuantity }) => balanceQuantity < -LEAST_SHORTAGE);
  if (short.length === 0) return ordered;
  const days = new Map(short.map(({ event }) => [event.postingDate, [] as Replayed[]]));
  for (const movement of movements) days.get(movement.event.postingDate)?.push(movement);
  for (const day of days.values()) {
    for (const group of groupLinked(day)) {
      if (group.length < 2) continue;
      const events = group.map(({ event }) => event);
      const missing = getMissing(group, events);
      if (missing === 0) continue;
      const typed = events.map(byTyping);
      if (getMissing(group, [...typed].sort(compareInventoryEvents)) < missing) {
        for (const [index, event] of events.entries()) ordered.set(event, typed[index]!);
      }
    }
  }
  return ordered;
}

/** Materials that share an operation can't be replayed apart from each other. */
function groupLinked(day: readonly Replayed[]): Replayed[][] {
  const groups = new Map<string, Replayed[]>();
  const byOperation = new Map<string, string>();
  for (const movement of day) {
    const { materialKey } = movement.event;
    const group = groups.get(materialKey) ?? [];
    group.push(movement);
    groups.set(materialKey, group);
  }
  for (const { event } of day) {
    if (!event.manufacturingGroupKey) continue;
    const other = byOperation.get(event.manufacturingGroupKey) ?? event.materialKey;
    byOperation.set(event.manufacturingGroupKey, other);
    const [own, linked] = [groups.get(event.materialKey)!, groups.get(other)!];
    if (own === linked) continue;
    linked.push(...own);
    for (const [key, group] of groups) if (group === own) groups.set(key, linked);
  }
  return [...new Set(groups.values())];
}

const placeOf = ({ warehouseKey, materialKey }: StockCostEvent): string => `${warehouseKey} ${materialKey}`;

/** What all balances of the group lack together at their lowest. */
function getMissing(group: readonly Replayed[], events: readonly StockCostEvent[]): number {
  const balances = new Map<string, { quantity: number; lowest: number }>();
  for (const { event, balanceQuantity, quantityDelta } of group) {
    const place = placeOf(event);
    if (!balances.has(place)) balances.set(place, { quantity: balanceQuantity - quantityDelta, lowest: 0 });
  }
  for (const event of events) {
    const balance = balances.get(placeOf(event))!;
    balance.quantity += (event.direction === 'out' ? -1 : 1) * Math.abs(event.baseQuantity);
    if (balance.quantity < -LEAST_SHORTAGE) balance.lowest = Math.min(balance.lowest, balance.quantity);
  }
  return [...balances.values()].reduce((missing, { lowest }) => missing - lowest, 0);
}
