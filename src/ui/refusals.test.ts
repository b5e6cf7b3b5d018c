import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { describeFailure } from './failures.ts';
import { inArabic } from './refusals.ts';

const source = fileURLToPath(new URL('..', import.meta.url));
const services = ['accounting', 'company', 'data', 'documents', 'host', 'inventory', 'local', 'maintenance'];
const others = ['masters', 'settings', 'shared'];

/** English texts of errors, and of the tables that errors take theirs from. A word stands for what they insert. */
const REFUSAL =
  /(?:Error\(|\b(?:vanished|nothingToDelete|notFound|GONE|message) ?[:=]|requireAccountId\(\w+,)\s*(?:'([^'\n]+)'|`([^`]+)`)/g;

function refusalsIn(folder: string): string[] {
  const files = readdirSync(`${source}/${folder}`, { recursive: true, encoding: 'utf8' });
  return files
    .filter((name) => name.endsWith('.ts') && !/test|bench/.test(name))
    .flatMap((name) => [...readFileSync(`${source}/${folder}/${name}`, 'utf8').matchAll(REFUSAL)])
    .map(([, plain, template = '']) => plain ?? template.replace(/\$\{[^}]+\}/g, '7'))
    .filter((text) => /^[\w ]+ [a-z]/i.test(text) && !/\p{Script=Arabic}/u.test(text));
}

/** Faults of the program, or of a call that no window makes. They stand below the window's own sentence. */
const ofTheProgram = [
  /^SQL Server (connection|did not|identifier)|^A (SQL Server|number sent)|^(No|Only|A) .*(transaction|sent to SQL)/,
  /^Could not initialize local SQL Server|^Local SQL Server Express|^Generated SQL|^SQL Server (ODBC|catalog)|^sqlcmd|^Database URL|^PostgreSQL-only/,
  /^Unsupported (offline|accounting)|^Unknown (request|file|voucher)|^Missing setting key|COMMIT$|has no (key|column)/,
  /(unavailable|has not started|is not ready for local storage|moves no stock)$|^An? (automatic )?backup .* required$/,
];

test('every refusal that a user can meet has an Arabic sentence', () => {
  const refusals = [...services, ...others].flatMap(refusalsIn);
  expect(refusals.length).toBeGreaterThan(60);
  const unknown = refusals.filter(
    (text) => inArabic(text) === undefined && !ofTheProgram.some((fault) => fault.test(text)),
  );
  expect([...new Set(unknown)]).toEqual([]);
});

test.each([
  ['Select a valid unit for زيت دوار الشمس', 'اختر وحدة من بطاقة المادة زيت دوار الشمس'],
  ['JE-0001 is not balanced: debit 5, credit 4', 'القيد غير متوازن: JE-0001، مدين 5، دائن 4'],
  ['فاتورة SI-0005: Entry was not found', 'فاتورة SI-0005: لم يعد هذا السجل موجوداً. ربما حذفه مستخدم آخر.'],
  ['رقم المادة مستخدم بالفعل', 'رقم المادة مستخدم بالفعل'],
  ['Incorrect syntax', 'تعذر الحفظ\nIncorrect syntax'],
  [undefined, 'تعذر الحفظ'],
])('%j reads %j', (error, text) => expect(describeFailure(error, 'تعذر الحفظ')).toBe(text));
