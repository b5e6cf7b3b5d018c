/** Walks over the tokens of a batch: what every grammar rule is written with, and the refusals they share. */
import { reservedWords } from '../tokens/keywords.ts';
import { readTokens, refusal, type Token } from '../tokens/tokens.ts';
import type { SqlError } from '../types.ts';
import type { ObjectName, Query, Statement } from './nodes.ts';

/** Rules that lower rules call back: a value may hold a query, a trigger holds statements. */
export interface Rules {
  query(reader: Reader): Query;
  statement(reader: Reader): Statement;
}

export class Reader {
  readonly text: string;
  readonly rules: Rules;
  readonly tokens: Token[];
  position = 0;

  constructor(text: string, rules: Rules) {
    this.text = text;
    this.rules = rules;
    this.tokens = readTokens(text);
  }

  get next(): Token {
    return this.tokens[this.position]!;
  }

  get at(): number {
    return this.next.at;
  }

  /** The token `distance` places ahead; the end again and again after the last. */
  ahead(distance: number): Token {
    return this.tokens[Math.min(this.position + distance, this.tokens.length - 1)]!;
  }

  take(): Token {
    const token = this.next;
    if (token.kind !== 'end') this.position += 1;
    return token;
  }

  /** Do the next words or signs read so? */
  sees(...words: string[]): boolean {
    return words.every((word, distance) => this.ahead(distance).word === word);
  }

  seesOneOf(words: readonly string[]): boolean {
    return words.includes(this.next.word);
  }

  accept(...words: string[]): boolean {
    if (!this.sees(...words)) return false;
    this.position += words.length;
    return true;
  }

  expect(...words: string[]): void {
    for (const word of words) if (!this.accept(word)) this.refuse();
  }

  /** Stops at the next token, or at the one given, with its text, line and surroundings. */
  refuse(token: Token = this.next, hint = ''): never {
    throw this.syntaxError(token, hint);
  }

  syntaxError(token: Token, hint = ''): SqlError {
    const place = `${hint === '' ? '' : ` ${hint}`} Found in: ${this.around(token)}`;
    if (token.kind === 'word' && reservedWords.has(token.word)) {
      return refusal(156, `Incorrect syntax near the keyword '${token.value}'.${place}`, this.text, token.at);
    }
    const shown =
      token.kind === 'end' ? (this.tokens[this.tokens.length - 2]?.value ?? '') : token.value.slice(0, 128);
    return refusal(102, `Incorrect syntax near '${shown}'.${place}`, this.text, token.at);
  }

  /** The words before a token and the token itself. Texts stay out: one may be a password. */
  private around(token: Token): string {
    const last = this.tokens.indexOf(token);
    const shown = this.tokens
      .slice(Math.max(0, last - 6), last + 1)
      .map((each) => (each.kind === 'text' || each.kind === 'national-text' ? "'…'" : each.value));
    return shown.join(' ').trim();
  }

  fail(number: number, message: string, at: number = this.at): never {
    throw refusal(number, message, this.text, at);
  }

  seesName(token: Token = this.next): boolean {
    return token.kind === 'name' || (token.kind === 'word' && !reservedWords.has(token.word));
  }

  name(): string {
    if (!this.seesName()) this.refuse();
    return this.take().value;
  }

  /** One to four parts; a part in the middle may be left out: `other..notes`. */
  objectName(): ObjectName {
    const at = this.at;
    if (this.next.kind === 'variable') return { at, parts: [this.variable()] };
    const parts = [this.name()];
    while (this.accept('.')) parts.push(this.sees('.') ? '' : this.name());
    if (parts.length > 4) this.refuse();
    return { at, parts };
  }

  /** A variable of the batch, no @@ one. */
  variable(): string {
    if (this.next.kind !== 'variable' || this.next.value.startsWith('@@')) this.refuse();
    return this.take().value;
  }

  wholeNumber(): bigint {
    const negative = this.accept('-');
    if (!negative) this.accept('+');
    if (this.next.kind !== 'number' || !/^\d+$/.test(this.next.value)) this.refuse();
    const value = BigInt(this.take().value);
    return negative ? -value : value;
  }

  seesText(): boolean {
    return this.next.kind === 'text' || this.next.kind === 'national-text';
  }

  textLiteral(): string {
    if (!this.seesText()) this.refuse();
    return this.take().value;
  }

  /** One or more, parted by commas. */
  list<Item>(item: () => Item): Item[] {
    const items = [item()];
    while (this.accept(',')) items.push(item());
    return items;
  }

  /** The same in parentheses. */
  group<Item>(item: () => Item): Item[] {
    this.expect('(');
    const items = this.list(item);
    this.expect(')');
    return items;
  }

  /** What was written from a place up to the last token taken. */
  written(from: number): string {
    return this.text.slice(from, this.tokens[this.position - 1]?.end ?? from);
  }
}
