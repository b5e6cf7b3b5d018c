/** Small tools on statement text that every rule of the dialect shares. */

/** Puts a name in square brackets, so that nothing in it can end the name early. */
export function quoteSqlServerIdentifier(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw new Error('SQL Server identifier is required');
  return `[${trimmed.replaceAll(']', ']]')}]`;
}

/** Names that people typed are the same whatever their case and the blanks around them. */
export const comparedText = (text: string): string => `LOWER(LTRIM(RTRIM(COALESCE(${text}, N''))))`;

const quotedOrComment = /'(?:[^']|'')*'|"[^"]*"|\[[^\]]*\]|--[^\n]*|\/\*[^]*?\*\//g;

/**
 * Puts a mark in the place of each quoted text, between its quotes, so that no rule finds a word of the dialect there.
 * Names in brackets and comments are passed over: their quotes open no text.
 */
export function hideQuotedText(statement: string): {
  text: string;
  show: (translated: string) => string;
} {
  if (!/['"]/.test(statement)) return { text: statement, show: (translated) => translated };
  const hidden: string[] = [];
  const hide = (text: string) => `\uE000${hidden.push(text) - 1}\uE001`;
  const text = statement.replace(quotedOrComment, (found) => {
    const quote = found.charAt(0);
    return quote === "'" || quote === '"' ? found.replace(/[^'"]+/g, hide) : found;
  });
  return {
    text,
    show: (translated) =>
      translated.replace(/\uE000(\d+)\uE001/g, (_, index: string) => hidden[Number(index)]!),
  };
}

/** SQL Server demands the last semicolon of a MERGE; every other statement goes without. */
export function trimStatement(statement: string): string {
  const trimmed = statement.trim();
  if (!trimmed.endsWith(';') || /^MERGE\b/i.test(trimmed)) return trimmed;
  return trimmed.slice(0, -1).trimEnd();
}

/** Splits at the commas that stand outside parentheses and quoted text. */
export function splitSqlList(list: string): string[] {
  const pieces: string[] = [];
  let depth = 0;
  let quote = '';
  let start = 0;
  for (let index = 0; index < list.length; index += 1) {
    const character = list.charAt(index);
    if (quote) {
      // A doubled quote closes and reopens the text at once, which changes nothing here.
      if (character === quote) quote = '';
    } else if (character === "'" || character === '"') quote = character;
    else if (character === '(') depth += 1;
    else if (character === ')') depth = Math.max(0, depth - 1);
    else if (character === ',' && depth === 0) {
      pieces.push(list.slice(start, index));
      start = index + 1;
    }
  }
  pieces.push(list.slice(start));
  return pieces.map((piece) => piece.trim()).filter(Boolean);
}
