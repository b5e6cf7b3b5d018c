/**
 * How texts compare: letter case, trailing blanks and width don't count, accents do. SQLite compares bytes, so a
 * text is turned into a key whose bytes sort as the texts should.
 */

/** Blocks whose letters have an order of their own; all others sort by their code after them. */
const orderedBlocks = [
  [0x0000, 0x024f], // Latin and signs
  [0x0300, 0x036f], // accents
  [0x0370, 0x045f], // Greek, Cyrillic
  [0x0600, 0x06ff], // Arabic
  [0x2000, 0x206f],
  [0x20a0, 0x20cf],
] as const;

const firstWeight = 0x21;
const accentMark = 1;

/** Letters by code: `letters` same whatever the accent, `folded` the same only when case and width differ. */
interface Weights {
  letters: Uint16Array;
  accents: Uint16Array;
  folded: Uint16Array;
}

let weights: Weights | null = null;

function readWeights(): Weights {
  const accentOrder = new Intl.Collator('en', { sensitivity: 'accent' });
  const letterOrder = new Intl.Collator('en', { sensitivity: 'base' });
  const characters = orderedBlocks
    .flatMap(([first, last]) =>
      Array.from({ length: last - first + 1 }, (_, offset) => String.fromCharCode(first + offset)),
    )
    .sort(accentOrder.compare);

  // Codes without a place of their own move out of the way of the weights, into the private block.
  const letters = Uint16Array.from({ length: 0x10000 }, (_, code) => (code < 0x1000 ? 0xe000 + code : code));
  const accents = new Uint16Array(0x10000);
  const folded = Uint16Array.from(letters);
  let letter = firstWeight;
  let accent = 0;
  let fold = firstWeight;
  let before = '';
  for (const character of characters) {
    const code = character.charCodeAt(0);
    const newLetter = letterOrder.compare(before, character) !== 0;
    if (newLetter) letter += 1;
    if (newLetter) accent = 0;
    else if (accentOrder.compare(before, character) !== 0) accent += 1;
    if (accentOrder.compare(before, character) !== 0) fold += 1;
    // A sign that only marks the letter before it, such as a vowel sign, has an accent and no letter.
    letters[code] = letterOrder.compare('', character) === 0 ? 0 : letter;
    accents[code] = accent;
    folded[code] = fold;
    before = character;
  }
  return { letters, accents, folded };
}

function withoutTrailingBlanks(text: string): number {
  let end = text.length;
  while (end > 0 && text.charCodeAt(end - 1) === 32) end -= 1;
  return end;
}

/** Room for the key of a text of usual length, so that most need no list of their own. */
const usualRoom = Buffer.alloc(4096);

export function sortKey(text: string): string {
  const { letters, accents } = (weights ??= readWeights());
  const end = withoutTrailingBlanks(text);
  // Letters and accents take two bytes each, and the mark between them two.
  const room = end * 4 + 2 <= usualRoom.length ? usualRoom : Buffer.alloc(end * 4 + 2);
  let length = 0;
  let accentsEnd = 0;
  for (let at = 0; at < end; at += 1) {
    const code = text.charCodeAt(at);
    const letter = letters[code]!;
    if (letter !== 0) {
      room[length] = letter & 255;
      room[length + 1] = letter >> 8;
      length += 2;
    }
    if (accents[code] !== 0) accentsEnd = at + 1;
  }
  if (accentsEnd > 0) {
    length = room.writeUInt16LE(accentMark, length);
    for (let at = 0; at < accentsEnd; at += 1) {
      length = room.writeUInt16LE(firstWeight + accents[text.charCodeAt(at)]!, length);
    }
  }
  return room.toString('utf16le', 0, length);
}

/** Same length as the text, equal letters as equal codes: for LIKE, REPLACE and CHARINDEX. */
export function fold(text: string): string {
  const { folded } = (weights ??= readWeights());
  let result = '';
  for (let at = 0; at < text.length; at += 1) result += String.fromCharCode(folded[text.charCodeAt(at)]!);
  return result;
}

/** 1:1, as the server does it: ß stays one letter. */
function changeCase(text: string, change: (letter: string) => string): string {
  const whole = change(text);
  if (whole.length === text.length) return whole;
  return Array.from(text, (letter) =>
    change(letter).length === letter.length ? change(letter) : letter,
  ).join('');
}

export function upper(text: string): string {
  return changeCase(text, (letter) => letter.toUpperCase());
}

export function lower(text: string): string {
  return changeCase(text, (letter) => letter.toLowerCase());
}

export function positionOf(part: string, text: string, from: number): number {
  if (part === '') return 0;
  return fold(text).indexOf(fold(part), Math.max(0, from - 1)) + 1;
}

export function replaceText(text: string, old: string, by: string): string {
  if (old === '') return text;
  const searched = fold(text);
  const wanted = fold(old);
  let result = '';
  let from = 0;
  for (let at = searched.indexOf(wanted); at >= 0; at = searched.indexOf(wanted, from)) {
    result += text.slice(from, at) + by;
    from = at + old.length;
  }
  return result + text.slice(from);
}
