/** JSON texts and the paths into them. Numbers come out as they were written, so an amount keeps its digits. */
import { SqlError } from '../types.ts';

/** An object, a list, or a single value as its text. */
export type Json = Map<string, Json> | Json[] | string | null;

/** Runs of letters between escapes: letter by letter, a photo of some megabytes would overflow the stack. */
const scalarPattern =
  /"[^"\\\u0000-\u001f]*(?:\\(?:["\\/bfnrt]|u[0-9a-fA-F]{4})[^"\\\u0000-\u001f]*)*"|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null/y;

/**
 * Bounds the recursion of value, object and array, so that deeply nested input ends in a SqlError
 * and not in a stack overflow.
 */
const deepest = 128;
const quote = 34;

const textOf = (written: string): string =>
  written.includes('\\') ? (JSON.parse(written) as string) : written.slice(1, -1);

/**
 * Offsets into the text, with end just past the value. In {"a": 1} the name starts at 1, the value
 * at 6, and the end is 7.
 */
interface Member {
  name: string;
  start: number;
  value: number;
  end: number;
}

/**
 * Reads forward over one text with a single position, which is never set back, so an instance
 * serves one call of whole, list or members.
 */
class JsonReader {
  private at = 0;
  private depth = 0;
  private readonly text: string;

  constructor(text: string) {
    this.text = text;
  }

  whole(): Json {
    const value = this.value();
    this.end();
    return value;
  }

  /** OPENJSON opens no single values. */
  list(): Json {
    this.skipBlanks();
    if (!'{['.includes(this.text[this.at] ?? ' ')) this.fail();
    return this.whole();
  }

  /** Where the members of an object stand. Null: it is a list. */
  members(): Member[] | null {
    if (!this.accept('{')) {
      // accept has moved past blanks only, so list can still check the whole text from here, and
      // malformed input throws before null is returned.
      this.list();
      return null;
    }
    const members: Member[] = [];
    while (!this.accept('}')) {
      // After a comma a name must follow: in {"a":1,} the brace was not next at the loop's test,
      // so name meets it and fails.
      if (members.length > 0) this.expect(',');
      this.skipBlanks();
      const start = this.at;
      const name = this.name();
      this.skipBlanks();
      // Blanks are skipped first so that the offset is the value's own first sign; changeJson cuts
      // there and keeps the blanks after the colon.
      const value = this.at;
      this.value();
      members.push({ name, start, value, end: this.at });
    }
    this.end();
    return members;
  }

  private end(): void {
    this.skipBlanks();
    if (this.at < this.text.length) this.fail();
  }

  private skipBlanks(): void {
    for (;;) {
      const code = this.text.charCodeAt(this.at);
      if (code !== 32 && code !== 10 && code !== 13 && code !== 9) return;
      this.at += 1;
    }
  }

  private fail(): never {
    const sign = this.text[this.at];
    const found = sign === undefined ? 'Unexpected end' : `Unexpected character '${sign}'`;
    throw new SqlError(
      13609,
      `JSON text is not properly formatted. ${found} is found at position ${this.at}.`,
    );
  }

  private accept(sign: string): boolean {
    this.skipBlanks();
    if (this.text[this.at] !== sign) return false;
    this.at += 1;
    return true;
  }

  private expect(sign: string): void {
    if (!this.accept(sign)) this.fail();
  }

  private scalar(): string {
    this.skipBlanks();
    const start = this.at;
    scalarPattern.lastIndex = start;
    // The pattern is sticky and shared, so lastIndex must be set before each test. On a mismatch
    // the position stays at the start, and an unclosed string is reported at its opening quote.
    if (!scalarPattern.test(this.text)) this.fail();
    this.at = scalarPattern.lastIndex;
    return this.text.slice(start, this.at);
  }

  private value(): Json {
    if (this.accept('{')) return this.nested(() => this.object());
    if (this.accept('[')) return this.nested(() => this.array());
    const written = this.scalar();
    // Only strings are unquoted, so the string "null" stays a text while a bare null becomes null.
    // Numbers, true and false keep their spelling, and 1 and "1" come out alike.
    if (written.charCodeAt(0) === quote) return textOf(written);
    return written === 'null' ? null : written;
  }

  private nested(read: () => Json): Json {
    if (this.depth === deepest) this.fail();
    this.depth += 1;
    const value = read();
    this.depth -= 1;
    return value;
  }

  private object(): Json {
    const members = new Map<string, Json>();
    if (this.accept('}')) return members;
    do {
      const name = this.name();
      const value = this.value();
      if (!members.has(name)) members.set(name, value); // the server finds the first of two equal names
    } while (this.accept(','));
    this.expect('}');
    return members;
  }

  private name(): string {
    this.skipBlanks();
    if (this.text[this.at] !== '"') this.fail();
    const name = textOf(this.scalar());
    this.expect(':');
    return name;
  }

  private array(): Json {
    const items: Json[] = [];
    if (this.accept(']')) return items;
    do items.push(this.value());
    while (this.accept(','));
    this.expect(']');
    return items;
  }
}

/** Only objects and lists count, not single values. */
export function isJson(text: string): boolean {
  if (!/^[ \t\r\n]*[{[]/.test(text)) return false;
  try {
    new JsonReader(text).whole();
    return true;
  } catch {
    return false;
  }
}

export function readJsonList(text: string): Json {
  return new JsonReader(text).list();
}

export interface Path {
  strict: boolean;
  steps: (string | number)[];
}

const stepPattern = /\.(?:"((?:[^"\\]|\\.)*)"|([\p{L}_$][\p{L}\p{N}_$]*))|\[(\d+)\]/uy;

/**
 * Splits a path into its steps: lax $.a[0]."b c" gives a, 0 and b c, and $ alone gives none, which
 * means the whole value. Without a leading word the path is lax.
 */
export function readPath(written: string): Path {
  const start = /^\s*(?:(lax|strict)\s+)?\$/.exec(written);
  const steps: (string | number)[] = [];
  let at = start?.[0].length ?? 0;
  while (start !== null && at < written.length) {
    stepPattern.lastIndex = at;
    const step = stepPattern.exec(written);
    if (step === null) break;
    const [all, quoted, plain, index] = step;
    steps.push(index !== undefined ? Number(index) : (plain ?? (JSON.parse(`"${quoted}"`) as string)));
    at += all.length;
  }
  if (start === null || at < written.length) {
    throw new SqlError(
      13607,
      `JSON path is not properly formatted. Unexpected character '${written[at] ?? ''}' is found at position ${at}.`,
    );
  }
  return { strict: start[1] === 'strict', steps };
}

/**
 * Undefined means that nothing stands at the path, while null is a JSON null that was found. After
 * a missed step the rest stay undefined, and only a strict path turns that into an error.
 */
export function findJson(json: Json, { strict, steps }: Path): Json | undefined {
  let found: Json | undefined = json;
  for (const step of steps) {
    if (typeof step === 'number') found = Array.isArray(found) ? found[step] : undefined;
    else found = found instanceof Map ? found.get(step) : undefined;
  }
  if (found !== undefined || !strict) return found;
  throw new SqlError(13608, 'Property cannot be found on the specified JSON path.');
}

/** The text of a single value; an object or a list is none. */
export function findSingle(json: Json, path: Path): string | null {
  const found = findJson(json, path);
  if (found === null || typeof found === 'string') return found;
  if (!path.strict) return null;
  // A strict path that finds nothing has already thrown in findJson, so just objects and lists get
  // here.
  throw new SqlError(13623, 'Scalar value cannot be found in the specified JSON path.');
}

export function tooLongInJson(): SqlError {
  return new SqlError(13625, 'String value in the specified JSON path would be truncated.');
}

const longestValue = 4000;

/** Under a lax path a text of more than 4,000 letters is NULL. */
export function jsonValue(text: string, written: string): string | null {
  const path = readPath(written);
  const found = findSingle(new JsonReader(text).whole(), path);
  if (found === null || found.length <= longestValue) return found;
  if (path.strict) throw tooLongInJson();
  return null;
}

/** A text becomes a single value, with slashes as the server writes them. */
const jsonText = (value: string): string => JSON.stringify(value).replaceAll('/', '\\/');

/** All but the named member stays as it was written. Null takes the member away, under a strict path its value alone. */
export function changeJson(text: string, written: string, value: string | null): string {
  const { strict, steps } = readPath(written);
  const members = new JsonReader(text).members();
  // For a list members is null, and for an unknown name the index is -1; either way member is
  // undefined.
  const index = members?.findIndex(({ name }) => name === steps[0]) ?? -1;
  const member = members?.[index];
  if (!member && strict) {
    throw new SqlError(13608, 'Property cannot be found on the specified JSON path.');
  }
  if (!members || (!member && value === null)) return text;
  if (!member) {
    // Goes in after the last member, or right after the brace of an empty object: b with x turns
    // {"a":1} into {"a":1,"b":"x"}.
    const place = members.at(-1)?.end ?? text.indexOf('{') + 1;
    const added = `${members.length > 0 ? ',' : ''}${jsonText(String(steps[0]))}:${jsonText(value!)}`;
    return text.slice(0, place) + added + text.slice(place);
  }
  if (value !== null || strict) {
    return text.slice(0, member.value) + (value === null ? 'null' : jsonText(value)) + text.slice(member.end);
  }
  const next = members[index + 1];
  // One comma has to go with the member. In {"a":1,"b":2} taking a away cuts 1 to 7, up to the
  // next name; taking b away cuts 6 to 12, from the end of a. An only member has no comma to take.
  const [from, to] = next
    ? [member.start, next.start]
    : [members[index - 1]?.end ?? member.start, member.end];
  return text.slice(0, from) + text.slice(to);
}
