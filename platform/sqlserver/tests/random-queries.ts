/** Makes tables and queries by chance, the same ones for the same seed. */

export const columns = {
  id: { type: 'BIGINT', kind: 'number', values: ['1', '2', '3', '4', '5'] },
  ref: { type: 'INT', kind: 'number', values: ['1', '2', '3', '9', 'NULL'] },
  big: {
    type: 'NUMERIC(30, 4)',
    kind: 'number',
    values: ['5', '-5', '12345678901234567890.5', '-12345678901234567890.5', '0.0001', 'NULL'],
  },
  total: { type: 'NUMERIC(18, 4)', kind: 'number', values: ['0', '1', '2.5', '-1', 'NULL'] },
  name: {
    type: 'NVARCHAR(20)',
    kind: 'text',
    values: ["N'x'", "N'X '", "N'é'", "N'e'", "N''", "N'نقدي'", 'NULL'],
  },
  day: { type: 'DATE', kind: 'date', values: ["'2026-01-01'", "'2026-02-01'", "'2025-12-31'", 'NULL'] },
} as const;

type ColumnName = keyof typeof columns;
type Kind = (typeof columns)[ColumnName]['kind'];

export const tableNames = ['a', 'b', 'c'];
export const columnNames = Object.keys(columns) as ColumnName[];

export class RandomQueries {
  private state: number;
  private aliases = 0;

  constructor(seed: number) {
    this.state = seed;
  }

  /** From 0 up to, not including, `limit`. */
  private number(limit: number): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32) * limit);
  }

  private pick<Item>(items: readonly Item[]): Item {
    return items[this.number(items.length)]!;
  }

  /** VALUES of one table. */
  rows(count: number): string {
    const row = () => `(${columnNames.map((name) => this.pick<string>(columns[name].values)).join(', ')})`;
    return Array.from({ length: count }, row).join(', ');
  }

  query(): string {
    const { text, aliases } = this.sources(3);
    const where = this.number(4) > 0 ? ` WHERE ${this.condition(aliases, 1)}` : '';
    const from = `FROM ${text}${where}`;
    const number = () => this.value(aliases, 'number', 1);
    switch (this.number(4)) {
      case 0: {
        const groups = `${this.column(aliases)}, ${this.column(aliases)}`;
        const sum = this.column(aliases, 'number');
        return `SELECT ${groups}, COUNT(*), SUM(${sum}), MAX(${this.column(aliases, 'date')}) ${from} GROUP BY ${groups}`;
      }
      case 1:
        return `SELECT DISTINCT ${this.column(aliases)}, ${this.column(aliases, 'date')} ${from}`;
      default:
        return `SELECT ${aliases.map((alias) => `${alias}.name`).join(', ')}, ${number()}, ${number()} ${from}`;
    }
  }

  private sources(most: number): { text: string; aliases: string[] } {
    const aliases: string[] = [];
    let text = '';
    for (let count = this.number(most); count >= 0; count -= 1) {
      const alias = `t${(this.aliases += 1)}`;
      const table = `${this.pick(tableNames)} AS ${alias}`;
      if (aliases.length === 0) text = table;
      else {
        const kind = this.pick(['number', 'text', 'date'] as const);
        const same = `${this.column([alias], kind)} = ${this.column(aliases, kind)}`;
        text += ` ${this.pick(['INNER', 'LEFT'])} JOIN ${table} ON ${same}`;
      }
      aliases.push(alias);
    }
    return { text, aliases };
  }

  private column(aliases: string[], kind?: Kind): string {
    const names = columnNames.filter((name) => kind === undefined || columns[name].kind === kind);
    return `${this.pick(aliases)}.${this.pick(names)}`;
  }

  private value(aliases: string[], kind: Kind, depth: number): string {
    const way = this.number(kind === 'number' ? 8 : 5);
    const again = () => this.value(aliases, kind, depth + 1);
    if (way < 3 || depth > 2) return this.column(aliases, kind);
    if (way === 3) {
      const name = this.pick(columnNames.filter((each) => columns[each].kind === kind));
      return this.pick<string>(columns[name].values.filter((value) => value !== 'NULL'));
    }
    if (way === 4) {
      const column = this.column(aliases, kind);
      return kind === 'date'
        ? `DATEADD(day, 1, ${column})`
        : `COALESCE(${column}, ${kind === 'text' ? "N'x'" : '0'})`;
    }
    if (way === 5) return `(${again()} ${this.pick(['+', '-'])} ${again()})`;
    if (way === 6)
      return `CASE WHEN ${this.condition(aliases, depth + 1)} THEN ${again()} ELSE ${again()} END`;
    return `(${this.inner(aliases, depth, (own) => this.pick(['COUNT(*)', `SUM(${this.column(own, 'number')})`, `MIN(${this.column(own, 'number')})`]))})`;
  }

  private condition(aliases: string[], depth: number): string {
    const kind = this.pick(['number', 'text', 'date'] as const);
    const way = this.number(9);
    const again = () => this.condition(aliases, depth + 1);
    if (way < 4 || depth > 3) {
      const operator = this.pick(['=', '=', '=', '<', '>=', '<>']);
      return `${this.value(aliases, kind, depth + 1)} ${operator} ${this.value(aliases, kind, depth + 1)}`;
    }
    if (way === 4) return `${this.column(aliases, kind)} IS ${this.pick(['', 'NOT '])}NULL`;
    if (way === 5) return `(${again()} ${this.pick(['AND', 'OR'])} ${again()})`;
    if (way === 6) return `NOT (${again()})`;
    if (way === 7) return `EXISTS (${this.inner(aliases, depth, () => '1')})`;
    const list = this.inner(aliases, depth, (own) => this.column(own, kind));
    return `${this.column(aliases, kind)} ${this.pick(['', 'NOT '])}IN (${list})`;
  }

  /** A query inside another, mostly about the row outside. */
  private inner(outer: string[], depth: number, item: (own: string[]) => string): string {
    const { text, aliases } = this.sources(2);
    const kind = this.pick(['number', 'text'] as const);
    const asked =
      this.number(3) > 0 ? `${this.column(aliases, kind)} = ${this.column(outer, kind)} AND ` : '';
    return `SELECT ${item(aliases)} FROM ${text} WHERE ${asked}${this.condition([...aliases, ...outer], depth + 1)}`;
  }
}
