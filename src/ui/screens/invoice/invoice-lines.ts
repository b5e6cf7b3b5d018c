/** The lines of an invoice: what they hold beside a material and its quantity. */

import type { MaterialCard } from '../../../contract/records.ts';
import type { OptionalColumnKey } from '../../../shared/documents/document-vocabulary.ts';
import { getReturnedShare } from '../../../shared/documents/returned-lines.ts';
import { formatAmountFixed2, formatRateText } from '../../../shared/formats.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import type { EntryColumn } from '../../kits/entry-grid/entry-grid.tsx';
import {
  formatted,
  itemColumn,
  quantityColumn,
  unitColumn,
  visibleColumns,
  type NetsOf,
} from '../../kits/stock-lines/line-columns.ts';
import { inOtherUnits } from '../../kits/stock-lines/line-materials.ts';
import { ownAmounts, visibleFieldsOf, type InvoicePattern } from '../../kits/stock-lines/stock-line.ts';
import type { GridLine } from './invoice-form.ts';

/** What a part of a returned line brings back beside it. */
function withShare({ whole }: GridLine, quantity: string): Partial<GridLine> {
  if (!whole) return {};
  const { giftQuantity, discountValue, additionValue } = getReturnedShare(
    whole,
    cleanNumber(quantity),
    whole.before,
  );
  const text = (amount: number) => (amount ? String(amount) : '');
  return {
    giftQuantity: text(giftQuantity),
    discountValue: text(discountValue),
    additionValue: text(additionValue),
  };
}

/** What a stored line had of a percentage follows the line. */
const withAmounts = (line: GridLine): Partial<GridLine> =>
  line.whole ? {} : ownAmounts(line, cleanNumber(line.quantity) * cleanNumber(line.price));

/** The same quantity in the material's other units, and what comes back with it. */
export const withQuantity = (
  line: GridLine,
  quantity: string,
  material: MaterialCard | undefined,
): Partial<GridLine> => ({
  quantity,
  ...withAmounts(line),
  ...withShare(line, quantity),
  ...inOtherUnits(line, quantity, material),
});

/** A typed total sets the price that leads to it. */
function withLineTotal(line: GridLine, text: string): Partial<GridLine> | undefined {
  const { quantity, price } = line;
  if (text.trim() === '') return undefined;
  const count = cleanNumber(quantity);
  const total = Math.max(0, cleanNumber(text));
  const next = {
    ...withAmounts(line),
    quantity: count > 0 ? quantity : '1',
    price: formatRateText(total / (count > 0 ? count : 1), 10),
  };
  return next.quantity === quantity && next.price === price ? undefined : next;
}

const lineTotal = ({ quantity, price }: GridLine): string =>
  quantity || price ? formatAmountFixed2(Math.max(0, cleanNumber(quantity) * cleanNumber(price))) : '';

/** The invoice decides what a part of its line brings back: whatever were typed here, nothing would come of it. */
const OF_SOURCE: ReadonlySet<string> = new Set<'unit' | 'unitPrice' | 'total' | OptionalColumnKey>([
  ...(['unit', 'unitPrice', 'total', 'giftQuantity'] as const),
  ...(['discountPercent', 'discountValue', 'additionPercent', 'additionValue'] as const),
]);
const asSold = (column: EntryColumn<GridLine>): EntryColumn<GridLine> =>
  OF_SOURCE.has(column.id) ? { ...column, isReadOnly: ({ whole }) => whole !== undefined } : column;

const DEFAULT_FIELDS = ['item', 'quantity', 'unit', 'unitPrice', 'total'];

interface LineWork {
  findMaterial: Parameters<typeof itemColumn<GridLine>>[0];
  priceAgain: (line: GridLine, unitName: string) => void;
  materialOf: (line: GridLine) => MaterialCard | undefined;
  netsOf: NetsOf<GridLine>;
  /** Columns beside those of the pattern. */
  more: readonly string[];
}

export function lineColumns(
  pattern: InvoicePattern | null,
  { findMaterial, priceAgain, materialOf, netsOf, more }: LineWork,
): EntryColumn<GridLine>[] {
  // Another material comes back from another line.
  const typeItem = (_: GridLine, item: string) => ({
    item,
    materialId: '',
    sourceLineId: '',
    whole: undefined,
  });
  const leaveUnit = (line: GridLine, unitName: string) => {
    priceAgain(line, unitName);
    return inOtherUnits(line, line.quantity, materialOf(line));
  };
  const price: EntryColumn<GridLine> = {
    id: 'unitPrice',
    label: 'سعر الوحدة',
    kind: 'num',
    width: 100,
    widest: 130,
    text: ({ price }) => formatRateText(price, 5),
    type: (line, price) => ({ price, ...withAmounts(line) }),
    leave: formatted('price', 10),
    isStop: true,
    isNeeded: true,
  };
  const total: EntryColumn<GridLine> = {
    id: 'total',
    label: 'الإجمالي',
    kind: 'num',
    width: 112,
    widest: 160,
    text: lineTotal,
    leave: withLineTotal,
  };
  const usual = [
    itemColumn(findMaterial, typeItem),
    unitColumn(leaveUnit),
    quantityColumn<GridLine>((line, quantity) => withQuantity(line, quantity, materialOf(line))),
    price,
  ];
  const visible = new Set([...visibleFieldsOf(pattern, DEFAULT_FIELDS), ...more]);
  return visibleColumns([...visible], usual, total, netsOf).map(asSold);
}
