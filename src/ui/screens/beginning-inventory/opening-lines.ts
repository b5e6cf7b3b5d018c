/** The lines of opening stock. Cost and total belong together: whichever was typed last decides. */

import type { MaterialCard } from '../../../contract/records.ts';
import { formatRateText } from '../../../shared/formats.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { getOpeningPrice } from '../../../shared/stock/opening-price.ts';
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
import { visibleFieldsOf, type InvoicePattern } from '../../kits/stock-lines/stock-line.ts';
import type { OpeningLine } from './opening-form.ts';

/** More pieces at the same cost are worth more. */
export const withQuantity = (
  line: OpeningLine,
  quantity: string,
  material?: MaterialCard,
): Partial<OpeningLine> => ({
  quantity,
  ...(cleanNumber(line.cost) > 0 && { total: '' }),
  ...inOtherUnits(line, quantity, material),
});

export function withTotal(line: OpeningLine, total: string): Partial<OpeningLine> {
  if (cleanNumber(total) > 0 && cleanNumber(line.quantity) > 0) {
    return { total, cost: formatRateText(getOpeningPrice({ ...line, total }), 10) };
  }
  return { total };
}

/** A line without a material has no total yet. */
export function shownTotal(line: OpeningLine): string {
  if (line.total || !line.item.trim()) return line.total;
  const total = cleanNumber(line.quantity) * cleanNumber(line.cost);
  return total > 0 ? formatRateText(total) : '';
}

const shownCost = (line: OpeningLine): string => formatRateText(line.cost || getOpeningPrice(line) || '');

const DEFAULT_FIELDS = ['item', 'quantity', 'unitPrice', 'total'];

interface LineWork {
  findMaterial: Parameters<typeof itemColumn<OpeningLine>>[0];
  materialOf: (line: OpeningLine) => MaterialCard | undefined;
  netsOf: NetsOf<OpeningLine>;
}

export function lineColumns(
  pattern: InvoicePattern | null,
  { findMaterial, materialOf, netsOf }: LineWork,
): EntryColumn<OpeningLine>[] {
  const typeItem = (_: OpeningLine, item: string) => ({
    item,
    materialId: '',
    ...(item.trim() === '' && { total: '' }),
  });
  const cost: EntryColumn<OpeningLine> = {
    id: 'unitPrice',
    label: 'الإفرادي',
    kind: 'num',
    width: 112,
    widest: 140,
    text: shownCost,
    type: (_, cost) => ({ cost, total: '' }),
    leave: formatted('cost'),
    isStop: true,
    isNeeded: true,
  };
  const total: EntryColumn<OpeningLine> = {
    id: 'total',
    label: 'الإجمالي',
    kind: 'num',
    width: 128,
    widest: 170,
    text: shownTotal,
    type: withTotal,
    leave: formatted('total'),
  };
  const visible = visibleFieldsOf(pattern, DEFAULT_FIELDS);
  const quantity = quantityColumn<OpeningLine>((line, text) => withQuantity(line, text, materialOf(line)));
  const usual = [
    itemColumn(findMaterial, typeItem),
    unitColumn(materialOf, (line) => inOtherUnits(line, line.quantity, materialOf(line))),
    // Without a column of its own the unit stands beside the quantity.
    visible.includes('unit') ? quantity : { ...quantity, width: 148, unit: ({ unit }: OpeningLine) => unit },
    cost,
  ];
  return visibleColumns(visible, usual, total, netsOf);
}
