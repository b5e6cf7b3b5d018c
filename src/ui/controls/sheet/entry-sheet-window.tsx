/**
 * The entry grid with the work of an invoice behind each key: 20,000 materials to look among and the totals of all
 * lines. Only a development server shows this window. `lines` fills that many lines.
 */

import { useMemo, useRef, useState } from 'react';
import { computeInvoiceTotals } from '../../../shared/documents/invoice-calculation.ts';
import { parseAmount } from '../../../shared/numbers.ts';
import { formatAmountFixed2, formatRateText } from '../../../shared/formats.ts';
import { EntryGrid, type EntryColumn, type EntryGridHandle } from '../../kits/entry-grid/entry-grid.tsx';
import type { ScreenProps } from '../../routes.ts';
import { readWindowParam } from '../../window-params.ts';
import { Button } from '../button.tsx';
import { askUser } from '../questions.tsx';
import { StatusLine } from '../status.tsx';
import { Window } from '../window.tsx';

interface Line {
  id: number;
  item: string;
  unit: string;
  quantity: string;
  price: string;
}

const materials = Array.from({ length: 20_000 }, (_, index) => ({
  number: String(index + 1),
  name: `مادة رقم ${index + 1}`,
  unit: index % 2 ? 'كيس' : 'علبة',
}));

const blank = (id: number): Line => ({ id, item: '', unit: '', quantity: '', price: '' });
const filled = Number(readWindowParam('lines')) || 0;
const firstLines = Array.from({ length: 999 }, (_, index) =>
  index < filled
    ? { id: index + 1, item: `مادة رقم ${index + 1}`, unit: 'كيس', quantity: '2.00', price: '12.50' }
    : blank(index + 1),
);

const format = (field: 'quantity' | 'price') => (_: Line, text: string) =>
  ({ [field]: formatRateText(text) }) as Partial<Line>;

/** Two letters ask, as a picker in another window does. */
async function findMaterial(_: Line, text: string): Promise<Partial<Line> | null> {
  const isChosen = await askUser({ title: 'اختيار المادة', text, confirm: 'اختيار' });
  return isChosen ? { item: materials[6]!.name, unit: materials[6]!.unit } : null;
}

const columns: EntryColumn<Line>[] = [
  {
    id: 'item',
    label: 'المادة',
    text: ({ item }) => item,
    type: (_, item) => ({ item }),
    leave: (line, text) => {
      if (text.trim() === '') return undefined;
      const found = materials.find(({ number }) => number === text.trim());
      return found ? { item: found.name, unit: found.unit } : findMaterial(line, text);
    },
    isStop: true,
  },
  { id: 'unit', label: 'الوحدة', width: 80, text: ({ unit }) => unit, type: (_, unit) => ({ unit }) },
  {
    id: 'quantity',
    label: 'الكمية',
    kind: 'num',
    width: 90,
    text: ({ quantity }) => quantity,
    type: (_, quantity) => ({ quantity }),
    leave: format('quantity'),
    isStop: true,
  },
  {
    id: 'price',
    label: 'سعر الوحدة',
    kind: 'num',
    width: 100,
    text: ({ price }) => price,
    type: (_, price) => ({ price }),
    leave: format('price'),
    isStop: true,
  },
  {
    id: 'total',
    label: 'الإجمالي',
    kind: 'num',
    width: 112,
    text: ({ quantity, price }) =>
      quantity || price ? formatAmountFixed2(parseAmount(quantity) * parseAmount(price)) : '',
  },
];

export default function EntrySheetWindow({ onClose }: ScreenProps) {
  const [lines, setLines] = useState<readonly Line[]>(firstLines);
  const latest = useRef(lines);
  const [message, setMessage] = useState('');
  const grid = useRef<EntryGridHandle>(null);
  const totals = useMemo(() => computeInvoiceTotals(lines, []), [lines]);
  return (
    <Window title="سطور المستند" onClose={onClose}>
      <div className="commandbar">
        <Button
          kind="primary"
          icon="save"
          onClick={() =>
            void grid.current!.settle().then(() => setMessage(JSON.stringify(latest.current.slice(0, 3))))
          }
        >
          حفظ
        </Button>
        <StatusLine message={message} />
      </div>
      <div className="window__body">
        <section className="panel panel--grow" aria-label="مواد الفاتورة">
          <EntryGrid
            ref={grid}
            label="مواد الفاتورة"
            columns={columns}
            rows={lines}
            onRows={(change) => {
              latest.current = change(latest.current);
              setLines(latest.current);
            }}
            blank={blank}
            deletes="row"
            removesRows
          />
        </section>
        <section className="panel sum" aria-label="إجماليات الفاتورة">
          <p className="sum__row sum__row--total">
            النهائي <span className="num">{formatAmountFixed2(totals.total)}</span>
          </p>
        </section>
      </div>
    </Window>
  );
}
