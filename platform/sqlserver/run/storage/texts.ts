/** Trees of the texts that the catalogue keeps: defaults, checks, index filters, views and triggers. */
import { parseBatch } from '../../tree/parse.ts';
import type { Condition, Expression, Query, Statement } from '../../tree/nodes.ts';

function damaged(text: string): Error {
  return new Error(`the catalogue holds a text that it can't have written: ${text}`);
}

/**
 * Shared by expressions and conditions, which are no statements by themselves and are wrapped in a
 * SELECT to be parsed. Only the first statement is looked at, and its body must be a plain select.
 */
function parseSelect(text: string) {
  const statement = parseBatch(text).statements[0];
  if (statement?.kind !== 'select' || statement.query.body.kind !== 'select') throw damaged(text);
  return statement.query.body;
}

export function parseExpression(text: string): Expression {
  // For the text (0) the batch is SELECT (0), and its first item is the expression.
  const item = parseSelect(`SELECT ${text}`).items[0];
  if (item?.kind !== 'item') throw damaged(text);
  return item.expression;
}

export function parseCondition(text: string): Condition {
  // The 1 only fills the select list; the tree wanted is the WHERE.
  const { where } = parseSelect(`SELECT 1 WHERE ${text}`);
  if (!where) throw damaged(text);
  return where;
}

export function parseViewQuery(text: string): Query {
  // Views and triggers keep their whole statement as text, so nothing is wrapped around it. The
  // part wanted is recognised by its field, not by the statement's kind.
  const statement = parseBatch(text).statements[0];
  if (!statement || !('query' in statement)) throw damaged(text);
  return statement.query;
}

export function parseTriggerBody(text: string): Statement[] {
  const statement = parseBatch(text).statements[0];
  if (!statement || !('body' in statement)) throw damaged(text);
  return statement.body;
}
