/** The card of a production model: what is made of which materials, and what else it costs. */

import { useMemo, useState } from 'react';
import type { MaterialCard } from '../../../contract/records.ts';
import { accountLabel, toAccountRef } from '../../../shared/accounts/accounts.ts';
import { cleanText } from '../../../shared/values.ts';
import { Field } from '../../controls/field.tsx';
import { TextInput } from '../../controls/inputs.tsx';
import { DocumentWindow } from '../../kits/document/document-window.tsx';
import { GridPanel } from '../../kits/document/grid-panel.tsx';
import { useAccounts, type Accounts } from '../../kits/document/use-accounts.ts';
import type { EntryColumn } from '../../kits/entry-grid/entry-grid.tsx';
import { blankCost, costColumns, type CostLine } from '../../kits/stock-lines/cost-lines.ts';
import {
  formatted,
  pickedItemColumn,
  quantityColumn,
  unitColumn,
} from '../../kits/stock-lines/line-columns.ts';
import { findMaterialOfLine } from '../../kits/stock-lines/line-materials.ts';
import { blankProduct, shareColumn } from '../../kits/stock-lines/product-lines.ts';
import type { MaterialLine } from '../../kits/stock-lines/stock-line.ts';
import { pick } from '../../pick.ts';
import type { ScreenProps } from '../../routes.ts';
import { blankInput, STORED_DECIMALS, type InputLine } from './model-form.ts';
import { useModel } from './use-model.ts';

const materialColumns = <Line extends MaterialLine>(
  materials: readonly MaterialCard[],
  last: EntryColumn<Line>,
): EntryColumn<Line>[] => [
  pickedItemColumn<Line>(materials),
  { ...unitColumn<Line>((line) => findMaterialOfLine(materials, line)), width: 60 },
  {
    ...quantityColumn<Line>(),
    width: 84,
    leave: formatted<Line>('quantity', STORED_DECIMALS),
  },
  last,
];

const wasteColumn: EntryColumn<InputLine> = {
  id: 'waste',
  label: 'الهدر %',
  name: () => 'نسبة الهدر',
  kind: 'num',
  width: 74,
  text: ({ waste }) => waste,
  type: (_, waste) => ({ waste }),
  leave: formatted('waste', STORED_DECIMALS),
  isStop: true,
};

async function pickAccount(_: CostLine, search: string) {
  const account = await pick('account-picker', { search: search.trim() });
  return account && { account: accountLabel(account), accountId: cleanText(toAccountRef(account).accountId) };
}

function extraCostColumns(accounts: Accounts): readonly EntryColumn<CostLine>[] {
  const findAccount = async (line: CostLine, text: string) => {
    const meant = await accounts.find(text);
    return meant ? { account: accountLabel(meant), accountId: String(meant.id) } : pickAccount(line, text);
  };
  const { account, description, amount } = costColumns<CostLine>(findAccount, pickAccount);
  return [account, description, { ...amount, width: 130 }];
}

export default function ManufacturingBomCardWindow({ onClose }: ScreenProps) {
  const model = useModel();
  const { document: shown, materials } = model;
  const { form, set } = shown;
  const outputColumns = useMemo(() => materialColumns(materials, shareColumn), [materials]);
  const inputColumns = useMemo(() => materialColumns(materials, wasteColumn), [materials]);
  const accounts = useAccounts();
  const [costs] = useState(() => extraCostColumns(accounts));
  const text = (label: string, name: 'bomNumber' | 'bomName' | 'notes', width?: number) => (
    <Field label={label} width={width} required={name !== 'notes'}>
      <TextInput
        data-field={name}
        kind={name === 'bomNumber' ? 'code' : undefined}
        value={form[name]}
        onChange={({ target }) => set({ [name]: target.value })}
      />
    </Field>
  );
  return (
    <DocumentWindow
      document={shown}
      title="بطاقة نموذج تصنيع"
      navigatorLabel="التنقل بين نماذج التصنيع"
      positionLabel="رقم السجل أو نموذج التصنيع"
      savingLabel="جاري الحفظ"
      onFind={(wanted) => void model.find(wanted)}
      onClose={() => void shown.mayLeave().then((isFree) => isFree && onClose())}
    >
      <section className="fields" aria-label="بيانات نموذج التصنيع">
        {text('رقم النموذج', 'bomNumber', 140)}
        {text('اسم النموذج', 'bomName')}
        {text('ملاحظات', 'notes')}
      </section>
      <div className="row" style={{ flex: '3 1 0' }}>
        <GridPanel
          document={shown}
          grid="outputs"
          ref={model.grids.outputs}
          label={'المواد المصنعة'}
          columns={outputColumns}
          rows={form.outputs}
          blank={blankProduct}
        />
        <GridPanel
          document={shown}
          grid="inputs"
          ref={model.grids.inputs}
          label={'المواد الأولية'}
          columns={inputColumns}
          rows={form.inputs}
          blank={blankInput}
        />
      </div>
      <div className="row" style={{ flex: '2 1 0' }}>
        <GridPanel
          document={shown}
          grid="costs"
          ref={model.grids.costs}
          label={'التكاليف الإضافية'}
          columns={costs}
          rows={form.costs}
          blank={blankCost}
        />
      </div>
    </DocumentWindow>
  );
}
