/** What the triggers of a table want to know of the rows that a statement has changed. */
import type { TableInfo, TriggerInfo } from '../../check/catalogue.ts';
import type { Condition, ObjectName, Source } from '../../tree/nodes.ts';
import { countNodes } from '../../tree/walk.ts';

/** Most only ask whether there are any. To copy or read whole rows for that would cost more than the statement. */
export function triggersReadRows(table: TableInfo, event: TriggerInfo['events'][number]): boolean {
  return table.triggers.some((trigger) => trigger.events.includes(event) && readsRows(trigger));
}

const known = new WeakMap<TriggerInfo, boolean>();

function readsRows(trigger: TriggerInfo): boolean {
  let reads = known.get(trigger);
  if (reads === undefined) {
    const named = countNodes(trigger.body, isChangedRows);
    known.set(trigger, (reads = named > countNodes(trigger.body, onlyAsksForAny)));
  }
  return reads;
}

function isChangedRows(node: { kind?: string; name?: unknown }): boolean {
  if (node.kind !== 'table') return false;
  const { parts } = node.name as ObjectName;
  return parts.length === 1 && /^(inserted|deleted)$/i.test(parts[0]!);
}

/** EXISTS (SELECT 1 FROM inserted) */
function onlyAsksForAny(node: { kind?: string }): boolean {
  if (node.kind !== 'exists') return false;
  const { body } = (node as Extract<Condition, { kind: 'exists' }>).query;
  if (body.kind !== 'select' || body.where || body.having || body.groupBy.length || body.top) return false;
  const [item, ...otherItems] = body.items;
  const [source, ...otherSources] = body.from as [Source?, ...Source[]];
  const isPlain = item?.kind === 'star' || (item?.kind === 'item' && item.expression.kind === 'number');
  return isPlain && !otherItems.length && !otherSources.length && !!source && isChangedRows(source);
}
