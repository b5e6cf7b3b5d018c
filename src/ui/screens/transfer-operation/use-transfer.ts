/** What the window of transfers does around the kit of documents: currencies, rates and materials. */

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { MaterialCard } from '../../../contract/records.ts';
import type { TransferOperation } from '../../../contract/stock-document-records.ts';
import type { CurrencyOptions } from '../../../shared/currencies/currencies.ts';
import { ask, useHostEvent } from '../../bridge.ts';
import { loadCurrencyOptions, useChangedCurrencies } from '../../documents.ts';
import { askToLeave } from '../../kits/document/ask-to-leave.ts';
import { toDocumentTarget } from '../../kits/document/places.ts';
import { useDayRates } from '../../kits/document/use-day-rates.ts';
import { useDocument, type OpenDocument } from '../../kits/document/use-document.ts';
import type { EntryGridHandle } from '../../kits/entry-grid/entry-grid.tsx';
import type { itemColumn } from '../../kits/stock-lines/line-columns.ts';
import {
  findCounted,
  findLineMaterial,
  materialCells,
  stockPlace,
} from '../../kits/stock-lines/line-materials.ts';
import { isFilled, isMaterialBegun, type MaterialLine } from '../../kits/stock-lines/stock-line.ts';
import { findMaterialFault, useMaterials } from '../../kits/stock-lines/use-materials.ts';
import { useScans } from '../../kits/stock-lines/use-scans.ts';
import { readStockDocumentParams } from '../../window-params.ts';
import { withCardIds } from '../../renamed-cards.ts';
import {
  blankTransfer,
  checkTransfer,
  signatureOf,
  transferState,
  transferToSave,
  type TransferState,
} from './transfer-form.ts';

export interface TransferWork {
  document: OpenDocument<TransferState>;
  currencyOptions: readonly string[];
  /** In the base currency: its rates are 1. */
  isAtPar: boolean;
  setCurrency: (currencyName: string) => void;
  setDate: (operationDate: string) => void;
  readOpenRate: () => void;
  materials: readonly MaterialCard[];
  findMaterial: Parameters<typeof itemColumn<MaterialLine>>[0];
  print: () => void;
  grid: React.RefObject<EntryGridHandle | null>;
}

export function useTransfer(): TransferWork {
  const [request] = useState(readStockDocumentParams);
  const grid = useRef<EntryGridHandle>(null);
  const baseCurrency = useRef('USD');
  const [currencyOptions, setCurrencyOptions] = useState<readonly string[]>(['USD']);

  const shown = useDocument<TransferOperation, TransferState>(
    {
      texts: {
        readFailed: 'تعذر قراءة العمليات',
        openFailed: 'تعذر فتح العملية',
        saveFailed: 'تعذر حفظ العملية',
        deleteFailed: 'تعذر حذف العملية',
        nothingToDelete: 'لا توجد عملية محفوظة لحذفها',
        askToSave: { title: 'تأكيد حفظ العملية', text: 'هل تريد حفظ عملية المناقلة في الملف المفتوح؟' },
        askToDelete: {
          title: 'تأكيد حذف العملية',
          text: 'سيتم حذف عملية المناقلة وأسطرها من الملف المفتوح.',
        },
        deleting: 'جار الحذف من قاعدة بيانات SQL Server',
      },
      read: async (options) => {
        const answer = await ask('getTransferOperations', options);
        return { ...answer, value: answer.operations, position: answer.position };
      },
      identify: ({ id, operationNumber, updatedAt }) => ({
        id: String(id),
        number: operationNumber,
        updatedAt,
      }),
      blank: () => blankTransfer(baseCurrency.current),
      toForm: (transfer) => transferState(transfer, baseCurrency.current),
      signature: signatureOf,
      dayField: 'operationDate',
      onDay: () => void rates.read(),
      isFor: ({ toWarehouseName }) => toWarehouseName,
      follows: ['transfer-operation'],
      confirmLeave: askToLeave,
      settle: async () => grid.current?.settle(),
      check: (form) => checkTransfer(form) ?? checkMaterials(form),
      save: async (form, identity) => {
        const names = identity && {
          id: identity.id,
          operationNumber: identity.number,
          updatedAt: identity.updatedAt,
        };
        const answer = await ask('saveTransferOperation', { ...withCardIds(transferToSave(form)), ...names });
        const value = answer.ok ? { ...answer.operation, number: answer.operation.operationNumber } : null;
        if (value) void rates.show({ ...form, day: form.operationDate });
        return { ...answer, value };
      },
      remove: async ({ id, updatedAt }) => {
        const answer = await ask('deleteTransferOperation', { id, updatedAt });
        const value = answer.ok ? { ...answer.operation, number: answer.operation.operationNumber } : null;
        return { ...answer, value };
      },
      sentLines: ({ lines }) => ({ rows: { grid: 'lines', lines: lines.filter(isFilled) } }),
      staysOnSaved: 'edited',
      onShown: (transfer) => void rates.show(transfer && { ...transfer, day: transfer.operationDate }),
    },
    toDocumentTarget(request),
  );
  const { set, setStatus, latest } = shown;
  const rates = useDayRates(shown, () => latest().form.operationDate);
  const materials = useMaterials((message) => setStatus({ state: 'error', message }));

  // ── currencies and rates ───────────────────────────────────────────────────────────────────────────────────

  const takeCurrencies = ({ currencyOptions, defaultCurrencyName }: CurrencyOptions) => {
    const isOther = defaultCurrencyName !== baseCurrency.current;
    setCurrencyOptions(currencyOptions);
    baseCurrency.current = defaultCurrencyName;
    if (!isOther || latest().id !== null) return;
    shown.fillUntyped({ currencyName: defaultCurrencyName });
    void rates.read();
  };
  const start = useEffectEvent(async () => takeCurrencies(await loadCurrencyOptions()));
  useEffect(() => void start(), []);
  useChangedCurrencies(takeCurrencies);

  useHostEvent('onDocumentOpenRequested', (wanted) => {
    const names = Object.values(wanted).some(Boolean);
    void (names ? shown.open(toDocumentTarget(wanted)) : shown.startAsked());
  });

  // ── materials ──────────────────────────────────────────────────────────────────────────────────────────────

  const findMaterial: TransferWork['findMaterial'] = (line, text, isPicked) => {
    if (!materials.length) return undefined;
    const { id, form } = latest();
    const place = stockPlace('transfer-operation', id, form.fromWarehouseName);
    return findLineMaterial(materials, text, place, (material) => materialCells(material, line), isPicked);
  };
  useScans(shown, {
    ...{ grid, materials },
    rules: {
      isFree: (line) => !isMaterialBegun(line),
      take: (line, material) => materialCells(material, line),
      withQuantity: (_, quantity) => ({ quantity }),
      findCounted,
    },
  });
  const checkMaterials = ({ lines }: TransferState) => {
    const fault = materials.length ? findMaterialFault(lines.filter(isFilled), materials) : undefined;
    if (!fault) return undefined;
    const { message, line, columnId } = fault;
    return { message, grid: 'lines', cell: { rowId: line.id, columnId } };
  };

  const current = shown.form.currencyName;
  return {
    document: shown,
    currencyOptions: currencyOptions.includes(current) ? currencyOptions : [current, ...currencyOptions],
    isAtPar: current === currencyOptions[0],
    setCurrency: (currencyName) => {
      set({ currencyName });
      void rates.read();
    },
    setDate: (operationDate) => {
      set({ operationDate });
      void rates.read();
    },
    readOpenRate: rates.readOpen,
    materials,
    findMaterial,
    print: () => {
      if (latest().form.lines.some(isFilled)) return window.print();
      setStatus({ state: 'error', message: 'أدخل مادة واحدة على الأقل قبل الطباعة' });
    },
    grid,
  };
}
