/** Records that keep a text, and make its tree when it is first asked for. */
import type { CheckInfo, DefaultInfo, IndexInfo, TriggerInfo, ViewInfo } from '../../check/catalogue.ts';
import { parseCondition, parseExpression, parseTriggerBody, parseViewQuery } from './texts.ts';

/**
 * The result is wrapped in an object so that a null result is remembered too, as for an index
 * without a filter. When `make` throws, nothing is kept and the next call tries again.
 */
function once<T>(make: () => T): () => T {
  let made: { value: T } | null = null;
  return () => (made ??= { value: make() }).value;
}

export function defaultInfo(id: number, name: string, text: string): DefaultInfo {
  const value = once(() => parseExpression(text));
  return {
    id,
    name,
    text,
    // A getter, so a text that can't be parsed fails when the value is first read, not while the
    // catalogue loads. Spreading the record into another object also reads it, and so parses the
    // text.
    get value() {
      return value();
    },
  };
}

export function checkInfo(id: number, name: string, text: string, disabled: boolean): CheckInfo {
  const condition = once(() => parseCondition(text));
  return {
    id,
    name,
    text,
    disabled,
    get condition() {
      return condition();
    },
  };
}

export function indexInfo(index: Omit<IndexInfo, 'filter'>): IndexInfo {
  // A null text means an index without a filter and is never parsed.
  const filter = once(() => (index.filterText === null ? null : parseCondition(index.filterText)));
  return {
    ...index,
    get filter() {
      return filter();
    },
  };
}

export function triggerInfo(
  id: number,
  name: string,
  events: TriggerInfo['events'],
  text: string,
): TriggerInfo {
  const body = once(() => parseTriggerBody(text));
  return {
    id,
    name,
    events,
    text,
    get body() {
      return body();
    },
  };
}

/**
 * Only the query waits for its first use; the columns are handed in ready, from their stored rows.
 */
export function viewInfo(view: Omit<ViewInfo, 'kind' | 'query'>): ViewInfo {
  const query = once(() => parseViewQuery(view.text));
  return {
    kind: 'view',
    ...view,
    get query() {
      return query();
    },
  };
}
