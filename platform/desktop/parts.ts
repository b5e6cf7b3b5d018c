/**
 * Answers with long lists travel in parts: all windows share one thread, which needs 40 ms to unpack 20,000 accounts. No text of
 * JSON has the character between them.
 */
const BETWEEN = '\u001e';
const ROWS = 1000;

export function inParts(value: unknown): string {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return JSON.stringify(value) ?? '';
  const head: Record<string, unknown> = { ...value };
  const parts: string[] = [];
  for (const [name, list] of Object.entries(head)) {
    if (!Array.isArray(list) || list.length <= ROWS) continue;
    head[name] = [];
    for (let start = 0; start < list.length; start += ROWS) {
      parts.push(partOf(name, list.slice(start, start + ROWS)));
    }
  }
  return [JSON.stringify(parts.length ? head : value), ...parts].join(BETWEEN);
}

/** Rows of a long list mostly have the same fields. Their names travel once for each part, which is half as long then. */
function partOf(list: string, rows: readonly unknown[]): string {
  const names = namesIn(rows);
  return JSON.stringify(
    names ? [list, rows.map((row) => Object.values(row as object)), names] : [list, rows],
  );
}

/** Null unless all rows have just these, and each of them arrives. */
function namesIn(rows: readonly unknown[]): string[] | null {
  const names = Object.keys(rows[0] ?? {});
  const hasThem = (row: unknown) => {
    if (typeof row !== 'object' || row === null || Object.getPrototypeOf(row) !== Object.prototype)
      return false;
    let count = 0;
    for (const name in row) {
      if (name !== names[count] || (row as Record<string, unknown>)[name] === undefined) return false;
      count += 1;
    }
    return count === names.length;
  };
  return names.length > 0 && rows.every(hasThem) ? names : null;
}

function named(rows: readonly unknown[][], names: readonly string[]): unknown[] {
  const empty: Record<string, unknown> = Object.fromEntries(names.map((name) => [name, null]));
  return rows.map((values) => {
    const row = { ...empty };
    for (let index = 0; index < names.length; index += 1) row[names[index]!] = values[index];
    return row;
  });
}

/** At once where there is one part alone. */
export function fromParts(text: string, pause: () => Promise<void>): unknown {
  if (text === '') return undefined;
  const [first = '', ...parts] = text.split(BETWEEN);
  const value: unknown = JSON.parse(first);
  return parts.length ? join(value as Record<string, unknown[]>, parts, pause) : value;
}

async function join(value: Record<string, unknown[]>, parts: readonly string[], pause: () => Promise<void>) {
  for (const part of parts) {
    await pause();
    const [list, rows, names] = JSON.parse(part) as [string, unknown[], string[]?];
    value[list]!.push(...(names ? named(rows as unknown[][], names) : rows));
  }
  return value;
}
