/** Types as they stand after a column, a variable, AS in CAST. */
import type { SqlType } from '../types.ts';
import type { Reader } from './reader.ts';

/**
 * Types that take no length or precision here. The keys are in capitals because parseType looks
 * them up with the uppercased name; INTEGER is a second spelling of int.
 */
const plain: Record<string, SqlType> = {
  BIT: { name: 'bit' },
  SMALLINT: { name: 'smallint' },
  INT: { name: 'int' },
  INTEGER: { name: 'int' },
  BIGINT: { name: 'bigint' },
  DATE: { name: 'date' },
  DATETIME: { name: 'datetime' },
};

/**
 * Reads a number and checks it against both bounds, which are themselves allowed. The position is
 * kept first so that the failure points at the number.
 */
function size(reader: Reader, least: number, most: number): number {
  const at = reader.at;
  const value = Number(reader.wholeNumber());
  if (value < least || value > most) {
    reader.fail(1002, `Line ${value}: Specified scale or length ${value} is invalid.`, at);
  }
  return value;
}

function numeric(reader: Reader): SqlType {
  // Without parentheses the type is NUMERIC(18, 0). With them the scale may still be missing:
  // NUMERIC(10, 2) keeps both numbers, NUMERIC(5) has scale 0, and NUMERIC(5, 6) fails because the
  // scale exceeds the precision.
  if (!reader.accept('(')) return { name: 'numeric', precision: 18, scale: 0 };
  const at = reader.at;
  const precision = Number(reader.wholeNumber());
  if (precision < 1 || precision > 38) {
    reader.fail(
      2750,
      `Column or parameter: Specified column precision ${precision} is greater than the maximum precision of 38.`,
      at,
    );
  }
  const scale = reader.accept(',') ? Number(reader.wholeNumber()) : 0;
  if (scale < 0 || scale > precision) {
    reader.fail(192, 'The scale must be less than or equal to the precision.', at);
  }
  reader.expect(')');
  return { name: 'numeric', precision, scale };
}

function lengthOf(reader: Reader, otherwise: number, most: number): number | 'max' {
  if (!reader.accept('(')) return otherwise;
  // MAX is matched along with its closing parenthesis, so this way out needs no `expect` at the
  // end.
  if (reader.accept('MAX', ')')) return 'max';
  const at = reader.at;
  const length = Number(reader.wholeNumber());
  if (length < 1) reader.fail(1001, `Length or precision specification ${length} is invalid.`, at);
  // For NVARCHAR `most` is 4000, counted in characters of two bytes: 4000 passes and 4001 fails.
  if (length > most) {
    reader.fail(
      131,
      `The size (${length}) given to the type exceeds the maximum allowed for any data type (8000).`,
      at,
    );
  }
  reader.expect(')');
  return length;
}

/** `use`: a length that is left out means 30 in CAST and CONVERT, 1 everywhere else. */
export function parseType(reader: Reader, use: 'cast' | 'declaration'): SqlType {
  const token = reader.next;
  if (token.kind !== 'word' && token.kind !== 'name') reader.refuse();
  // Uppercasing lets int, Int and INT reach the same case. The token itself is kept, since the
  // failures below quote the name as it was written.
  const name = token.value.toUpperCase();
  reader.take();
  const without = use === 'cast' ? 30 : 1;
  switch (name) {
    case 'DECIMAL':
    case 'NUMERIC':
    case 'DEC':
      return numeric(reader);
    case 'FLOAT':
      // The number is checked and then dropped: FLOAT, FLOAT(25) and FLOAT(53) all give the same
      // type.
      if (reader.accept('(')) {
        // 24 and less is REAL, which is not kept here.
        size(reader, 25, 53);
        reader.expect(')');
      }
      return { name: 'float' };
    case 'DATETIME2':
    case 'DATETIMEOFFSET':
      if (reader.accept('(')) {
        // Both bounds are 7, the precision that also holds when none is written, so the result
        // needs no field for it.
        size(reader, 7, 7);
        reader.expect(')');
      }
      return { name: name === 'DATETIME2' ? 'datetime2' : 'datetimeoffset' };
    case 'NVARCHAR':
      return { name: 'nvarchar', length: lengthOf(reader, without, 4000) };
    case 'VARCHAR':
    case 'CHAR':
    case 'TEXT':
      // They keep Latin letters only: Arabic would come back as question marks.
      return reader.refuse(token, 'Write NVARCHAR.');
    default: {
      const type = plain[name];
      if (type !== undefined) return type;
      // The server has a different error number for an unknown type in each place: 243 in a cast,
      // 2715 in a declaration.
      return use === 'cast'
        ? reader.fail(243, `Type ${token.value} is not a defined system type.`, token.at)
        : reader.fail(
            2715,
            `Column, parameter, or variable: Cannot find data type ${token.value}.`,
            token.at,
          );
    }
  }
}
