/** Cuts a batch into words, names, numbers, texts and signs. Knows characters only. */
import { SqlError } from '../types.ts';

export type TokenKind =
  | 'word' // SELECT, notes
  | 'name' // [order], "order": never a keyword
  | 'number'
  | 'text' // '…'
  | 'national-text' // N'…'
  | 'variable' // @x, @@ROWCOUNT
  | 'sign'
  | 'end';

export interface Token {
  kind: TokenKind;
  /** Names and texts without their quotes; everything else as written. */
  value: string;
  /** Words in capitals, signs as they are, else empty: what grammar rules compare with. */
  word: string;
  /**
   * `at` is the first character, `end` the place after the last, both in the whole text with
   * quotes counted in: `[ab]` at 0 has end 4 though its value is two long.
   */
  at: number;
  end: number;
}

/**
 * Like the patterns below it is sticky, so it matches exactly at `lastIndex` or not at all. `#`
 * may begin a word, as in names of temporary tables.
 */
const wordPattern = /[\p{L}_#][\p{L}\p{N}_@#$]*/uy;
const variablePattern = /@{1,2}[\p{L}\p{N}_@#$]+/uy;
/**
 * Covers `5`, `5.`, `.5` and `1e3`. A leading minus is not part of the number but a sign of its
 * own.
 */
const numberPattern = /(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?/y;
/**
 * An alternation takes the first branch that fits, so the signs of two characters stand before
 * those of one; otherwise `<=` would come out as `<` and `=`.
 */
const signPattern = /<>|!=|<=|>=|!<|!>|::|[-+*/%=<>(),.;]/y;
const blankPattern = /[\s\u0000]+|--[^\n]*/y;

function match(pattern: RegExp, text: string, at: number): string | null {
  // The patterns are shared and remember where they stopped, so the place is set before every use.
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0] ?? null;
}

/** The place after a comment of slash and star; such comments nest. */
function afterBlockComment(text: string, start: number): number {
  let depth = 0;
  let at = start;
  while (at < text.length) {
    if (text.startsWith('/*', at)) {
      depth += 1;
      at += 2;
    } else if (text.startsWith('*/', at)) {
      depth -= 1;
      at += 2;
      if (depth === 0) return at;
    } else at += 1;
  }
  throw refusal(113, "Missing end comment mark '*/'.", text, start);
}

/**
 * `start` is the place of the opening quote. A doubled closing sign stands for one and reading
 * goes on: for `'it''s'` the first pass adds `it` and a quote and continues at 5, the second adds
 * `s` and returns `it's` with end 7.
 */
function quoted(text: string, start: number, close: string): { value: string; end: number } {
  let value = '';
  let from = start + 1;
  for (;;) {
    const at = text.indexOf(close, from);
    if (at < 0) {
      const rest = text.slice(start + 1, start + 129);
      throw refusal(105, `Unclosed quotation mark after the character string '${rest}'.`, text, start);
    }
    value += text.slice(from, at);
    if (text[at + 1] !== close) return { value, end: at + 1 };
    value += close;
    from = at + 2;
  }
}

function quotedName(text: string, start: number, close: string): { value: string; end: number } {
  const name = quoted(text, start, close);
  if (name.value === '') {
    throw refusal(
      1038,
      'An object or column name is missing or empty. For SELECT INTO statements, verify each column has a name. ' +
        'For other statements, look for empty alias names. Aliases defined as "" or [] are not allowed. ' +
        'Change the alias to a valid name.',
      text,
      start,
    );
  }
  // Measured after doubled closing signs have become one, so `[a]]b]` counts as three characters.
  if (name.value.length > 128) {
    const shown = name.value.slice(0, 128);
    throw refusal(
      103,
      `The identifier that starts with '${shown}' is too long. Maximum length is 128.`,
      text,
      start,
    );
  }
  return name;
}

/**
 * Counts from 1 and only line feeds before `at`, so a place on the first line gives 1.
 */
function lineAt(text: string, at: number): number {
  let line = 1;
  for (let next = text.indexOf('\n'); next >= 0 && next < at; next = text.indexOf('\n', next + 1)) line += 1;
  return line;
}

/** An error that knows its line. */
export function refusal(
  number: number,
  message: string,
  text: string,
  at: number,
  severity?: number,
): SqlError {
  // Unless the caller names a severity, numbers below 200 get 15 and the others 16.
  const error = new SqlError(number, message, severity ?? (number < 200 ? 15 : 16));
  error.line = lineAt(text, at);
  return error;
}

export function readTokens(text: string): Token[] {
  const tokens: Token[] = [];
  let at = 0;
  while (at < text.length) {
    // Tried before the signs, or the `--` of a comment would be read as two minus signs.
    const blank = match(blankPattern, text, at);
    if (blank !== null) {
      at += blank.length;
      continue;
    }
    if (text.startsWith('/*', at)) {
      at = afterBlockComment(text, at);
      continue;
    }
    const token = readToken(text, at);
    tokens.push(token);
    at = token.end;
  }
  // Closes every list, so even an empty text gives one token, and an error about a missing rest
  // has a place to point at.
  tokens.push({ kind: 'end', value: '', word: '', at: text.length, end: text.length });
  return tokens;
}

function readToken(text: string, at: number): Token {
  const first = text[at]!;
  if (first === "'") return { kind: 'text', word: '', at, ...quoted(text, at, "'") };
  // Must come before words, or the `N` of `N'…'` would be read as a word followed by a plain text.
  // The token starts at the `N`, while `quoted` starts one further, at the quote.
  if ((first === 'N' || first === 'n') && text[at + 1] === "'") {
    return { kind: 'national-text', word: '', at, ...quoted(text, at + 1, "'") };
  }
  // With `word` left empty, `[select]` can't be taken for the keyword.
  if (first === '[') return { kind: 'name', word: '', at, ...quotedName(text, at, ']') };
  if (first === '"') return { kind: 'name', word: '', at, ...quotedName(text, at, '"') };

  const word = match(wordPattern, text, at);
  if (word !== null) {
    if (word.length > 128) {
      const shown = word.slice(0, 128);
      throw refusal(
        103,
        `The identifier that starts with '${shown}' is too long. Maximum length is 128.`,
        text,
        at,
      );
    }
    return { kind: 'word', value: word, word: word.toUpperCase(), at, end: at + word.length };
  }
  const variable = match(variablePattern, text, at);
  if (variable !== null)
    return { kind: 'variable', value: variable, word: '', at, end: at + variable.length };
  const number = match(numberPattern, text, at);
  if (number !== null) return numberToken(number, text, at);
  const sign = match(signPattern, text, at);
  if (sign !== null) return { kind: 'sign', value: sign, word: sign, at, end: at + sign.length };
  // Reads a whole code point, so that a character outside the basic plane is shown complete and
  // not as half a pair.
  throw refusal(102, `Incorrect syntax near '${String.fromCodePoint(text.codePointAt(at)!)}'.`, text, at);
}

/** The server reads 0x1F as binary, and 5abc as a 5 called abc: neither is known here, nor taken for the other. */
function numberToken(number: string, text: string, at: number): Token {
  const end = at + number.length;
  // A word starting right where the number ends is refused: `0x1F` is cut into `0` and `x1F`, and
  // the message names both together. In `1e3` the pattern has already taken the exponent, so
  // nothing is left over.
  const word = match(wordPattern, text, end);
  if (word !== null) throw refusal(102, `Incorrect syntax near '${number}${word}'.`, text, at);
  return { kind: 'number', value: number, word: '', at, end };
}
