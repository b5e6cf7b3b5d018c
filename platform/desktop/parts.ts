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
      parts.push(JSON.stringify([name, list.slice(start, start + ROWS)]));
    }
  }
  return [JSON.stringify(parts.length ? head : value), ...parts].join(BETWEEN);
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
    const [name, rows] = JSON.parse(part) as [string, unknown[]];
    value[name]!.push(...rows);
  }
  return value;
}
