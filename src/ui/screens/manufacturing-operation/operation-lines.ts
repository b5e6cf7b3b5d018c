/** The columns of the three grids: what goes in, what comes out, and what else it costs. */

import type { MaterialCard } from '../../../contract/records.ts';
import type { StockPlace } from '../../../contract/stock-reports.ts';
import type { EntryColumn } from '../../kits/entry-grid/entry-grid.tsx';
import { costColumns } from '../../kits/stock-lines/cost-lines.ts';
import { pickedItemColumn, quantityColumn } from '../../kits/stock-lines/line-columns.ts';
import { shareColumn, type ProductLine } from '../../kits/stock-lines/product-lines.ts';
import type { MaterialLine } from '../../kits/stock-lines/stock-line.ts';
import type { ConsumedLine, RatedCostLine } from './operation-form.ts';
import type { ExtraCosts } from './use-extra-costs.ts';

/** The unit stands beside the quantity: it comes with the material. */
const quantityWithUnit = <Line extends MaterialLine>(
  type?: (line: Line, quantity: string) => Partial<Line>,
): EntryColumn<Line> => ({ ...quantityColumn<Line>(type), width: 148, unit: ({ unit }) => unit });

export const consumedColumns = (
  materials: readonly MaterialCard[],
  place: () => StockPlace,
): EntryColumn<ConsumedLine>[] => [
  pickedItemColumn<ConsumedLine>(materials, place, { storedValue: null }),
  quantityWithUnit<ConsumedLine>((_, quantity) => ({ quantity, storedValue: null })),
];

export const producedColumns = (
  materials: readonly MaterialCard[],
  place: () => StockPlace,
): EntryColumn<ProductLine>[] => [
  pickedItemColumn<ProductLine>(materials, place),
  quantityWithUnit<ProductLine>(),
  { ...shareColumn, label: 'توزيع التكلفة %', width: 112 },
];

export function ratedCostColumns(
  { find, pick }: ExtraCosts,
  baseCurrency: string,
): EntryColumn<RatedCostLine>[] {
  const { account, description, amount } = costColumns<RatedCostLine>(find, pick);
  const unit = ({ account, currencyName }: RatedCostLine) => (account ? currencyName || baseCurrency : '');
  return [
    { ...account, share: 3 },
    { ...description, share: 5 },
    { ...amount, width: 148, unit },
  ];
}
