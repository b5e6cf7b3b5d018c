/**
 * Scripts that say what a SQL Server does (`*.sqltest`). They run against the local server, and against any other
 * one whose settings are given.
 *
 *   === name                          a case, with a database of its own
 *   ok | count 3 | error 207 titel | query | begin | begin snapshot | commit | rollback | waits
 *   @day = "2026-01-02"               parameters, as JSON
 *   SELECT …                          the statement, up to an empty line
 *   ----                              then the expected rows, columns parted by " | "
 *
 * `b: ` before a head uses a second connection. After `waits` comes `then ok`, `then error …` or `then query`.
 */
import { Connection, ISOLATION_LEVEL, Request, TYPES, type ConnectionConfiguration } from 'tedious';

export interface Step {
  line: number;
  /**
   * One word character, taken from a prefix such as `b: `, and `a` when the head has none.
   */
  connection: string;
  head: string;
  parameters: [name: string, value: unknown][];
  text: string;
  /**
   * Null when the step has no `----`: its rows are then not compared. An empty list is a claim of
   * its own, that no row comes back.
   */
  rows: string[] | null;
}

export interface Case {
  name: string;
  line: number;
  steps: Step[];
}

/**
 * A block runs from its head to the next blank line, so lines starting with `#` are skipped only
 * between blocks; inside one they belong to the statement or its rows. A step goes to the case
 * read last.
 */
export function readScript(text: string): Case[] {
  const cases: Case[] = [];
  const lines = text.split(/\r?\n/);
  let at = 0;
  while (at < lines.length) {
    const line = lines[at]!.trimEnd();
    if (line.startsWith('=== ')) cases.push({ name: line.slice(4), line: at + 1, steps: [] });
    else if (line !== '' && !line.startsWith('#')) {
      const block: string[] = [];
      const start = at;
      while (at < lines.length && lines[at]!.trim() !== '') block.push(lines[at++]!);
      const step = readStep(block, start + 1);
      const current = cases.at(-1);
      if (!current) throw new Error(`Line ${start + 1} stands before the first case.`);
      current.steps.push(step);
      // The inner loop has already moved past the block, by at least one line as this one is not
      // blank, so the step at the bottom is left out.
      continue;
    }
    at++;
  }
  return cases;
}

/**
 * Takes a block apart from the top: head, parameters, statement, rows. `b: then error 207 titel`
 * gives connection `b` and head `then error 207 titel`; a head of no known form throws, so a
 * misspelt one can't pass unnoticed.
 */
function readStep([first, ...rest]: string[], line: number): Step {
  const [, connection = 'a', head = ''] = /^(?:(\w): )?(.*)$/.exec(first!.trimEnd())!;
  const parameters: Step['parameters'] = [];
  while (/^@\w+ = /.test(rest[0] ?? '')) {
    const [, name, value] = /^@(\w+) = (.*)$/.exec(rest.shift()!)!;
    parameters.push([name!, JSON.parse(value!)]);
  }
  const border = rest.findIndex((one) => one.trimEnd() === '----');
  const text = (border < 0 ? rest : rest.slice(0, border)).join('\n');
  const rows = border < 0 ? null : rest.slice(border + 1).map((row) => row.trimEnd());
  if (
    !/^(then )?(ok|count \d+|error \d+.*|query)$|^(begin|begin snapshot|commit|rollback|waits)$/.test(head)
  ) {
    throw new Error(`Line ${line}: "${head}" is no head of a step.`);
  }
  // A query always has its rows compared, so one written without `----` expects none. For the
  // other heads missing rows stay null.
  return { line, connection, head, parameters, text, rows: head.endsWith('query') ? (rows ?? []) : rows };
}

// ── running ──────────────────────────────────────────────────────────────────────────────────────────────────

interface Outcome {
  rows: string[];
  count: number;
  errors: { number: number; message: string }[];
}

/**
 * Gives a value the form in which scripts write it: true is `1`, the bytes 0A FF are `0x0AFF`. The
 * column type matters for dates only: a `Date` keeps the ten characters of its day, the other date
 * types the full ISO text.
 */
function show(value: unknown, type: string): string {
  if (value === null || value === undefined) return 'NULL';
  if (typeof value === 'boolean') return value ? '1' : '0';
  if (Buffer.isBuffer(value)) return `0x${value.toString('hex').toUpperCase()}`;
  if (value instanceof Date) return type === 'Date' ? value.toISOString().slice(0, 10) : value.toISOString();
  return String(value);
}

/**
 * JSON knows no SQL types, so the value decides: 2147483647 goes as Int, 2147483648 as BigInt, 1.5
 * as Float. Strings go as NVarChar, and so does null.
 */
function parameterType(value: unknown) {
  if (typeof value === 'boolean') return TYPES.Bit;
  if (typeof value !== 'number') return TYPES.NVarChar;
  if (!Number.isInteger(value)) return TYPES.Float;
  return Math.abs(value) < 2 ** 31 ? TYPES.Int : TYPES.BigInt;
}

export interface ScriptConnection {
  /**
   * Resolves even when the statement fails, with the errors in the outcome, since a script may
   * expect them. `transaction` rejects instead.
   */
  run(text: string, parameters?: Step['parameters']): Promise<Outcome>;
  transaction(what: 'begin' | 'begin snapshot' | 'commit' | 'rollback'): Promise<void>;
  close(): void;
}

export async function openConnection(config: ConnectionConfiguration): Promise<ScriptConnection> {
  const connection = new Connection(config);
  await new Promise<void>((resolve, reject) =>
    connection.connect((error) => (error ? reject(error) : resolve())),
  );
  // An emitter in Node throws when `error` has no listener, so a connection that breaks later
  // would end the whole test process.
  connection.on('error', () => {});
  return {
    run: (text, parameters = []) =>
      new Promise((resolve) => {
        const outcome: Outcome = { rows: [], count: 0, errors: [] };
        const note = (error: { number: number; message: string }): void => void outcome.errors.push(error);
        // One batch can raise several errors while the callback hands over a single one, so they
        // are gathered as they arrive. The callback removes the listener again, or errors of later
        // requests would land in this outcome too.
        connection.on('errorMessage', note);
        const request = new Request(text, (error, count) => {
          connection.removeListener('errorMessage', note);
          // A failure that came without a server message, such as a lost connection, is kept under
          // number 0; otherwise it would look like success.
          if (error && !outcome.errors.length) outcome.errors.push({ number: 0, message: error.message });
          resolve({ ...outcome, count: count ?? 0 });
        });
        request.on('row', (columns: { value: unknown; metadata: { type: { name: string } } }[]) => {
          outcome.rows.push(columns.map((one) => show(one.value, one.metadata.type.name)).join(' | '));
        });
        for (const [name, value] of parameters) request.addParameter(name, parameterType(value), value);
        // With parameters the text runs through `sp_executesql`, in a scope of its own. Without
        // them it goes as a plain batch, so a temporary table it creates is still there for the
        // connection's next step.
        if (parameters.length) connection.execSql(request);
        else connection.execSqlBatch(request);
      }),
    transaction: (what) =>
      new Promise((resolve, reject) => {
        const done = (error?: Error | null): void => (error ? reject(error) : resolve());
        if (what === 'begin snapshot') connection.beginTransaction(done, '', ISOLATION_LEVEL.SNAPSHOT);
        else if (what === 'begin') connection.beginTransaction(done);
        else if (what === 'commit') connection.commitTransaction(done);
        else connection.rollbackTransaction(done);
      }),
    close: () => connection.close(),
  };
}

/**
 * Milliseconds after which a statement still running counts as waiting. Each `waits` step that
 * holds true takes this long.
 */
const patience = 80;

/** What differs from the script, one text for each; none when all is as written. */
export async function runCase({ steps }: Case, open: () => Promise<ScriptConnection>): Promise<string[]> {
  const differences: string[] = [];
  const connections = new Map<string, ScriptConnection>();
  // By connection, the statement that a `waits` step left running, until a `then` step collects
  // its outcome.
  const waiting = new Map<string, Promise<Outcome>>();
  try {
    for (const step of steps) {
      const { head } = step;
      let connection = connections.get(step.connection);
      if (!connection) connections.set(step.connection, (connection = await open()));
      const differs = (what: string): void => void differences.push(`line ${step.line}: ${what}`);

      if (head === 'begin' || head === 'begin snapshot' || head === 'commit' || head === 'rollback') {
        // A failure here is noted as a difference and the case goes on with its next step.
        await connection.transaction(head).catch((error: Error) => differs(`${head}: ${error.message}`));
        continue;
      }
      if (head === 'waits') {
        // Not awaited to its end: a later step on another connection has to release it first.
        const running = connection.run(step.text, step.parameters);
        waiting.set(step.connection, running);
        const early = await Promise.race([
          running.then(() => true),
          new Promise<false>((resolve) => setTimeout(() => resolve(false), patience)),
        ]);
        if (early) differs('it did not wait');
        continue;
      }
      const later = head.startsWith('then ');
      // A `then` step sends nothing; it awaits the statement left running on its connection. If
      // there is none, the script itself is wrong, and the case throws instead of noting a
      // difference.
      const outcome = await (later
        ? (waiting.get(step.connection) ?? Promise.reject(new Error(`Line ${step.line}: nothing waits.`)))
        : connection.run(step.text, step.parameters));
      if (later) waiting.delete(step.connection);
      compare(later ? head.slice(5) : head, step, outcome, differs);
    }
  } finally {
    for (const connection of connections.values()) connection.close();
  }
  return differences;
}

/**
 * An expected error is looked for first and settles the step, so rows are not compared then. For
 * other heads an error is the only difference told; without one, the count and any stated rows are
 * checked. `ok` alone asks just for no error.
 */
function compare(head: string, step: Step, outcome: Outcome, differs: (what: string) => void): void {
  const errors = outcome.errors.map(({ number, message }) => `${number} ${message}`).join(' / ');
  if (head.startsWith('error ')) {
    // `error 207 titel` asks for number 207 and a message containing `titel` in upper or lower
    // case; `error 207` accepts that number's message whatever it says. One fitting error among
    // several is enough.
    const [, number, part] = /^error (\d+) ?(.*)$/.exec(head)!;
    const found = outcome.errors.some(
      (error) => error.number === Number(number) && error.message.toLowerCase().includes(part!.toLowerCase()),
    );
    if (!found) differs(`expected ${head}, got ${errors || 'no error'}`);
    return;
  }
  if (errors) return differs(`expected ${head}, got error ${errors}`);
  if (head.startsWith('count ') && outcome.count !== Number(head.slice(6))) {
    differs(`expected ${head}, got ${outcome.count}`);
  }
  if (step.rows && outcome.rows.join('\n') !== step.rows.join('\n')) {
    differs(`expected rows\n  ${step.rows.join('\n  ')}\ngot\n  ${outcome.rows.join('\n  ')}`);
  }
}
