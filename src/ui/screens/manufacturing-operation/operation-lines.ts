/** The columns of the three grids: what goes in, what comes out, and what else it costs. */

import type { MaterialCard } from '../../../contract/records.ts';
import type { EntryColumn } from '../../kits/entry-grid/entry-grid.tsx';
import { formatted, pickedItemColumn, quantityColumn } from '../../kits/stock-lines/line-columns.ts';
import { shareColumn, type ProductLine } from '../../kits/stock-lines/product-lines.ts';
import type { MaterialLine } from '../../kits/stock-lines/stock-line.ts';
import { AMOUNT_DECIMALS, type ConsumedLine, type CostLine } from './operation-form.ts';
import type { ExtraCosts } from './use-extra-costs.ts';

/** The unit stands beside the quantity: it comes with the material. */
const quantityWithUnit = <Line extends MaterialLine>(
  type?: (line: Line, quantity: string) => Partial<Line>,
): EntryColumn<Line> => ({ ...quantityColumn<Line>(type), width: 132, unit: ({ unit }) => unit });

export const consumedColumns = (
  materials: readonly MaterialCard[],
  warehouseName: () => string,
): EntryColumn<ConsumedLine>[] => [
  pickedItemColumn<ConsumedLine>(materials, warehouseName, { storedValue: null }),
  quantityWithUnit<ConsumedLine>((_, quantity) => ({ quantity, storedValue: null })),
];

export const producedColumns = (
  materials: readonly MaterialCard[],
  warehouseName: () => string,
): EntryColumn<ProductLine>[] => [
  pickedItemColumn<ProductLine>(materials, warehouseName),
  quantityWithUnit<ProductLine>(),
  { ...shareColumn, label: 'توزيع التكلفة %', width: 112 },
];

export const costColumns = ({ find, pick }: ExtraCosts, baseCurrency: string): EntryColumn<CostLine>[] => [
  {
    id: 'account',
    label: 'الحساب',
    share: 3,
    text: ({ account }) => account,
    type: (_, account) => ({ account, accountId: '' }),
    leave: (line, text) => (text.trim() === '' ? undefined : find(line, text)),
    open: pick,
    opensEmpty: true,
    isStop: true,
  },
  {
    id: 'description',
    label: 'البيان',
    kind: 'statement',
    share: 5,
    text: ({ description }) => description,
    type: (_, description) => ({ description }),
    isStop: true,
  },
  {
    id: 'amount',
    label: 'المبلغ',
    kind: 'num',
    width: 148,
    text: ({ amount }) => amount,
    type: (_, amount) => ({ amount }),
    leave: formatted('amount', AMOUNT_DECIMALS),
    unit: ({ account, currencyName }) => (account ? currencyName || baseCurrency : ''),
    isStop: true,
  },
];
