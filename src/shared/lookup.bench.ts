/** A key in a search over 20,000 records. */
import { findLookupMatches } from './lookup.ts';
import { measure } from './testing/measure.ts';

export default function bench(row: (name: string, value: string, budget?: string) => void): void {
  const cards = Array.from({ length: 20_000 }, (_, index) => ({
    number: `${1_211_000 + index}`,
    name: `الأصول المتداولة ${index}`,
    parent: `مجموعة ${index % 200}`,
    currency: 'USD',
  }));
  const accessors = (['number', 'name', 'parent', 'currency'] as const).map(
    (field) => (card: (typeof cards)[0]) => card[field],
  );
  const search = (text: string) => () => findLookupMatches(cards, text, accessors);
  row('20,000 cards: the next key of a search', measure(search('متداوله 1')), '16 ms');
}
