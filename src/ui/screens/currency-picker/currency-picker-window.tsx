/** Hands a currency of the world's list back to the row that asked. It need not be one of the company's. */

import { useState } from 'react';
import type { CatalogueCurrency } from '../../../contract/application.ts';
import { CURRENCY_RECORD_TEMPLATES } from '../../../shared/currencies/currency-catalogue.ts';
import { bridge, useHostEvent } from '../../bridge.ts';
import type { Column } from '../../controls/table.tsx';
import { PickerWindow } from '../../kits/picker/picker-window.tsx';
import { useLookupSearch } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';
import { readWindowParam } from '../../window-params.ts';

type Row = CatalogueCurrency & { id: string };

const catalogue: readonly Row[] = CURRENCY_RECORD_TEMPLATES.map((currency) => ({
  id: currency.currencyName,
  ...currency,
}));

const columns: Column<Row>[] = [
  { id: 'code', label: 'العملة', kind: 'code', width: 90, value: ({ currencyName }) => currencyName },
  { id: 'name', label: 'الاسم', value: ({ latinName, symbol }) => `${latinName} · ${symbol}` },
];

const list = {
  items: catalogue,
  isLoading: false,
  message: '',
  records: 'العملات',
  read: () => undefined,
  replace: () => undefined,
};

export default function CurrencyPickerWindow({ onClose }: ScreenProps) {
  const [rowKey, setRowKey] = useState(() => readWindowParam('rowKey'));
  useHostEvent('onLookupSearchRequested', (request) => {
    if (request.window === 'currency-picker') setRowKey(request.rowKey ?? '');
  });
  return (
    <PickerWindow
      title="اختيار عملة"
      onClose={onClose}
      list={list}
      search={useLookupSearch('currency-picker')}
      searched={['currencyName', 'latinName', 'symbol']}
      placeholder="ابحث عن عملة"
      tableLabel="قائمة العملات"
      columns={columns}
      nothing="لا توجد عملة مطابقة"
      takenBy="click"
      onTake={({ id: _, ...currency }) => void bridge().selectCurrency?.({ rowKey, currency })}
    />
  );
}
