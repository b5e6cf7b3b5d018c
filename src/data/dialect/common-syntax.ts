/** Expressions of the dialect and what SQL Server calls them. */

type Rule = readonly [form: RegExp, becomes: string | ((...match: string[]) => string)];

const castAggregate = (_call: string, name = '', argument = '', type = ''): string =>
  // A sum keeps the decimals of its argument, which a CAST to numeric would cut.
  /^numeric$/i.test(type) ? `${name}(${argument})` : `CAST(${name}(${argument}) AS ${type})`;

// The order counts: each rule reads what the one before it wrote.
const rulesInOrder: readonly Rule[] = [
  [/\b(COUNT|SUM|AVG|MIN|MAX)\s*\(([^()]*)\)\s*::\s*(int|integer|bigint|numeric)\b/gi, castAggregate],
  [/\bNOW\(\)/gi, 'SYSUTCDATETIME()'],
  [/\bCURRENT_DATE\b/gi, 'CAST(SYSUTCDATETIME() AS date)'],
  [/\bBTRIM\(([^()]+)\)/gi, 'LTRIM(RTRIM($1))'],
  [/\bTRUE\b/gi, '1'],
  [/\bFALSE\b/gi, '0'],
  [/\bILIKE\b/gi, 'LIKE'],
  [/(?<!')(?:\bN)?('[^']*')::text/gi, 'N$1'],
  [/(?<!')(?:\bN)?('[^']*')::jsonb?/gi, 'N$1'],
  [/\bNULL::text\b/gi, 'CAST(NULL AS nvarchar(255))'],
  [/(?<![\w$])(\d+(?:\.\d+)?)::(?:int|integer|bigint|numeric|text)\b/gi, '$1'],
  [/\b([a-z_][\w.]*)::date\b/gi, 'CAST($1 AS date)'],
  [
    /^\s*UPDATE\s+([a-z_]\w*)\s+([a-z_]\w*)\s+SET\s+([^]+?)\s+FROM\s+([^]+?)\s+WHERE\s+([^]+)$/i,
    'UPDATE $2 SET $3 FROM $1 AS $2, $4 WHERE $5',
  ],
  [/\s+\|\|\s+/g, ' + '],
  [/\)::text\b/gi, ')'],
  [/\)::integer\b/gi, ')'],
  [/\)::bigint\b/gi, ')'],
  [/\)::numeric\b/gi, ')'],
];

const rulesWithoutCasts = rulesInOrder.filter(([form]) => !form.source.includes('::'));

export function translateCommonPostgresSyntax(statement: string): string {
  let text = statement;
  for (const [form, becomes] of text.includes('::') ? rulesInOrder : rulesWithoutCasts) {
    text = text.replace(form, becomes as string);
  }
  return text;
}
