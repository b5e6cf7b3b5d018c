import { expect, test } from 'vitest';
import { isOutdated, keepTyped, placeIn, withFresh, withSaved } from './records.ts';

const item = (id: number, number: string) => ({ id, number, updatedAt: '1' });
const items = [item(3, 'A'), item(5, 'B'), item(9, '')];
const blank = { number: '' };

test.each([
  ['the first one', 0, 1, 3],
  ['a record', 2, 2, 5],
  ['a new card behind the last', 99, 4, null],
  ['a new card where the position is no number', Number.NaN, 4, null],
  ['a new card with its fields', { number: 'C' }, 4, null],
])('a place shows %s', (_name, place, position, id) => {
  const shown = placeIn(items, place, ({ number }) => ({ number }), blank);
  expect([shown.positionText, shown.id]).toEqual([String(position), id]);
  expect(shown.form.number).toBe(id ? items[position - 1]!.number : typeof place === 'object' ? 'C' : '');
});

test.each([
  ['takes its old place', item(5, 'Z'), 2, 3],
  ['replaces a record of the same number', item(12, ' A '), 1, 3],
  ['stands behind the others', item(12, 'C'), 4, 4],
  ['without a number replaces nobody', item(12, ''), 4, 4],
])('a saved record %s', (_name, saved, position, count) => {
  const after = withSaved(items, saved, ({ number }) => number);
  expect([after.position, after.items.length, after.items[position - 1]]).toEqual([position, count, saved]);
});

test('what is typed during a save wins over the answer', () => {
  const sent = { name: ' ليلى ', phone: '', notes: '' };
  expect(keepTyped({ name: 'ليلى', phone: '', notes: '' }, sent, { ...sent, phone: '0933' })).toEqual({
    name: 'ليلى',
    phone: '0933',
    notes: '',
  });
});

test.each([
  ['moves up when one before it is deleted', [item(5, 'B'), item(9, '')], '2', '1', 'B'],
  ['takes what another window saved', [item(3, 'A'), item(5, 'C'), item(9, '')], '2', '2', 'C'],
  ['stays when it is deleted itself', [item(3, 'A')], '2', '2', 'B'],
  ['leaves the position that is being typed', [item(5, 'B')], '12', '12', 'B'],
])('a card whose list is read again %s', (_name, fresh, typedPosition, position, number) => {
  const toForm = ({ number }: { number: string }) => ({ number, notes: '' });
  const shown = placeIn(items, 2, toForm, { number: '', notes: '' });
  const after = withFresh({ ...shown, positionText: typedPosition }, fresh, toForm);
  expect([after.positionText, after.form.number]).toEqual([position, number]);
  expect(after.form).toBe(after.untouched);
  const typed = withFresh({ ...shown, form: { number: 'B', notes: 'typed' } }, fresh, toForm);
  expect(typed.form).toEqual({ number, notes: 'typed' });
});

test.each([
  ['another field', { number: 'B', notes: 'typed' }, { number: 'C', notes: 'typed' }, false],
  ['the same field', { number: 'Z', notes: 'typed' }, { number: 'Z', notes: 'typed' }, true],
  ['the same field to the same text', { number: 'C', notes: '' }, { number: 'C', notes: '' }, false],
])('what others saved while %s was typed', (_name, form, expected, isRefused) => {
  const toForm = ({ number }: { number: string }) => ({ number, notes: '' });
  const shown = { ...placeIn(items, 2, toForm, { number: '', notes: '' }), form };
  const fresh = items.with(1, { ...item(5, 'C'), updatedAt: '2' });
  const once = { ...shown, ...withFresh(shown, fresh, toForm) };
  const again = { ...once, ...withFresh(once, fresh, toForm) };
  expect([once.form, again.form]).toEqual([expected, expected]);
  expect([isOutdated(once), isOutdated(again)]).toEqual([isRefused, isRefused]);
});
