/** What the window of manufacturing operations does around the kit of documents: patterns, plans, materials and accounts. */

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ManufacturingBom, ManufacturingOperation } from '../../../contract/manufacturing-records.ts';
import type { ManufacturingOrder } from '../../../contract/production-records.ts';
import type { AccountCard, MaterialCard } from '../../../contract/records.ts';
import { accountLabel } from '../../../shared/accounts/accounts.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import {
  DOCUMENT_PATTERN_SETTINGS_VERSION,
  systemDocumentPatterns,
  type DocumentPattern,
  type DocumentPatternType,
} from '../../../shared/documents/document-patterns.ts';
import { findDocumentPattern } from '../../../shared/documents/pattern-settings.ts';
import { formatRate10 } from '../../../shared/formats.ts';
import { ask, useHostEvent } from '../../bridge.ts';
import { askUser } from '../../controls/questions.tsx';
import { loadCurrencyOptions } from '../../documents.ts';
import { askToLeave } from '../../kits/document/ask-to-leave.ts';
import { toDocumentTarget } from '../../kits/document/places.ts';
import { useAccounts } from '../../kits/document/use-accounts.ts';
import { useDocument, type DocumentProblem, type OpenDocument } from '../../kits/document/use-document.ts';
import type { Answered, EntryGridHandle } from '../../kits/entry-grid/entry-grid.tsx';
import { useFollowedRead } from '../../kits/followed-read.ts';
import { withShares } from '../../kits/stock-lines/product-lines.ts';
import { isFilled } from '../../kits/stock-lines/stock-line.ts';
import { blameLine, findMaterialFault, useMaterials } from '../../kits/stock-lines/use-materials.ts';
import { windowIsShown } from '../../page-start.ts';
import { pick } from '../../pick.ts';
import { readStockDocumentParams } from '../../window-params.ts';
import {
  blankOperation,
  checkOperation,
  duplicateAccount,
  findDuplicateExtraCostAccount,
  isMaterialBegun,
  NO_RATES,
  operationState,
  operationToSave,
  signatureOf,
  type CostLine,
  type OperationGrid,
  type OperationPatterns,
  type OperationState,
} from './operation-form.ts';
import { applyManufacturingBom, applyProductionOrder } from './operation-plan.ts';

type ChosenAccount = Pick<AccountCard, 'id' | 'accountNumber' | 'accountName' | 'currencyName'>;
type FoundAccount = (line: CostLine, text: string) => Promise<Answered<CostLine>>;

export interface OperationWork {
  document: OpenDocument<OperationState>;
  /** Of the two patterns that the shown operation has. */
  titles: { consumed: string; produced: string };
  materials: readonly MaterialCard[];
  models: readonly ManufacturingBom[];
  orders: readonly ManufacturingOrder[];
  chooseModel: (id: string) => void;
  chooseOrder: (id: string) => void;
  setDate: (operationDate: string) => void;
  account: { find: FoundAccount; pick: FoundAccount };
  baseCurrency: string;
  grids: Record<OperationGrid, React.RefObject<EntryGridHandle | null>>;
  print: () => Promise<void>;
}

const systemPatterns: readonly DocumentPattern[] = systemDocumentPatterns();
const patternOf = (patterns: readonly DocumentPattern[], type: DocumentPatternType, patternId = '') =>
  findDocumentPattern({ version: DOCUMENT_PATTERN_SETTINGS_VERSION, patterns }, type, patternId);

const materialGrids = ['consumed', 'produced'] as const;

export function useOperation(): OperationWork {
  const [request] = useState(readStockDocumentParams);
  const grids: OperationWork['grids'] = {
    consumed: useRef<EntryGridHandle>(null),
    produced: useRef<EntryGridHandle>(null),
    costs: useRef<EntryGridHandle>(null),
  };
  /** Those that come with the program hold until the company's are read. */
  const [patterns, setPatterns] = useState(systemPatterns);
  const ownPatterns = useRef<OperationPatterns>({
    input: patternOf(systemPatterns, 'rawMaterialsOut'),
    output: patternOf(systemPatterns, 'readyProductIn'),
  });
  const [baseCurrency, setBaseCurrency] = useState('USD');
  const [models, setModels] = useState<readonly ManufacturingBom[]>([]);
  const [orders, setOrders] = useState<readonly ManufacturingOrder[]>([]);

  const shown = useDocument<ManufacturingOperation, OperationState>(
    {
      texts: {
        readFailed: 'تعذر قراءة عمليات التصنيع',
        saveFailed: 'تعذر حفظ عملية التصنيع',
        deleteFailed: 'تعذر حذف عملية التصنيع',
        nothingToDelete: 'لا توجد عملية تصنيع محفوظة لحذفها',
        askToSave: {
          title: 'تأكيد حفظ عملية التصنيع',
          text: 'هل تريد حفظ عملية التصنيع في الملف المفتوح؟',
        },
        askToDelete: {
          title: 'تأكيد حذف عملية التصنيع',
          text: 'سيتم حذف عملية التصنيع المحفوظة من الملف المفتوح.',
        },
        deleting: 'جار الحذف من قاعدة بيانات SQL Server',
      },
      read: async (options) => {
        const answer = await ask('getManufacturingOperations', options);
        return { ...answer, value: answer.operations, position: answer.position };
      },
      identify: ({ id, operationNumber }) => ({ id: String(id), number: operationNumber }),
      blank: () => blankOperation(ownPatterns.current),
      toForm: operationState,
      signature: signatureOf,
      confirmLeave: askToLeave,
      settle: async () => {
        for (const grid of Object.values(grids)) await grid.current?.settle();
        await rating.current;
      },
      check: (form) => {
        const problem = checkOperation(form) ?? checkMaterials(form);
        if (!problem) set({ produced: withShares(form.produced) });
        return problem;
      },
      save: async (form, identity) => {
        const names = identity && { id: identity.id, operationNumber: identity.number };
        const answer = await ask('saveManufacturingOperation', { ...operationToSave(form), ...names });
        const value = answer.ok ? { ...answer.operation, number: answer.operation.operationNumber } : null;
        return { ...answer, value };
      },
      remove: async ({ id }) => {
        const answer = await ask('deleteManufacturingOperation', id);
        const value = answer.ok ? { ...answer.operation, number: answer.operation.operationNumber } : null;
        return { ...answer, value };
      },
      blame: (error, form) => {
        for (const grid of materialGrids) {
          const place = blameLine(error, form[grid]);
          if (place) return { ...place, grid };
        }
        return undefined;
      },
      staysOnSaved: 'never',
    },
    toDocumentTarget(request),
  );
  const { set, setStatus, latest, forShown } = shown;
  const materials = useMaterials((message) => setStatus({ state: 'error', message }));

  // ── patterns and currency ──────────────────────────────────────────────────────────────────────────────────

  /** The given pattern stands for its own side alone; the other one keeps the pattern that it has. */
  const takePatterns = async (patternId = '') => {
    const answer = await ask('getDocumentPatterns');
    if (!answer.ok) return;
    const { patterns } = answer.settings;
    const given = patterns.find(({ id }) => patternId !== '' && id === patternId);
    const find = (type: DocumentPatternType, known: DocumentPattern | null) =>
      patternOf(patterns, type, given?.documentType === type ? patternId : known?.isSystem ? '' : known?.id);
    const { input, output } = ownPatterns.current;
    ownPatterns.current = { input: find('rawMaterialsOut', input), output: find('readyProductIn', output) };
    setPatterns(patterns);
  };
  /** The window stands before any of this is there, and what was typed meanwhile stays. */
  const start = useEffectEvent(async () => {
    await takePatterns(request.patternId);
    if (latest().id === null) shown.fillUntyped(blankOperation(ownPatterns.current));
    const { input, output } = ownPatterns.current;
    const currencies = await loadCurrencyOptions(input?.defaultCurrency || output?.defaultCurrency);
    setBaseCurrency(currencies.defaultCurrencyName);
    return currencies.defaultCurrencyName;
  });
  const company = useRef<Promise<string>>(null);
  useEffect(() => void (company.current = start()), []);

  useHostEvent('onDocumentOpenRequested', ({ patternId, ...wanted }) => {
    const names = Object.values(wanted).some(Boolean);
    const prepare = async () => void (patternId && (await takePatterns(patternId)));
    void (names ? prepare().then(() => shown.open(toDocumentTarget(wanted))) : shown.startNew(prepare));
  });

  // ── production models and orders ───────────────────────────────────────────────────────────────────────────

  // What an order has left changes with each operation.
  useFollowedRead(['manufacturing-bom', 'manufacturing-order', 'manufacturing-operation'], async () => {
    await windowIsShown;
    const [boms, listed] = await Promise.all([ask('listManufacturingBoms'), ask('listManufacturingOrders')]);
    if (boms.ok) setModels(boms.boms);
    if (listed.ok) setOrders(listed.orders);
  });

  /** What the last plan has filled in may be replaced unasked, typed lines may not. */
  const planned = useRef<Partial<OperationState>>({});
  const takePlan = async (plan: Partial<OperationState>) => {
    const { form } = latest();
    const isTyped = materialGrids.some(
      (grid) => plan[grid] && form[grid] !== planned.current[grid] && form[grid].some(isMaterialBegun),
    );
    const mayReplace =
      !isTyped ||
      (await forShown(
        askUser({
          title: 'تنبيه',
          sign: 'warning',
          text: 'ستحل مواد نموذج التصنيع محل المواد المكتوبة في العملية.',
          confirm: 'استبدال المواد',
        }),
      ));
    if (!mayReplace) return;
    planned.current = plan;
    set(plan);
    setStatus({});
  };
  const findModel = (id: unknown) => models.find((model) => String(model.id) === String(id));
  const findOrder = (id: string) => orders.find((order) => String(order.id) === id);

  // ── accounts of further costs ──────────────────────────────────────────────────────────────────────────────

  const accounts = useAccounts();
  const readRates = async (currencyName: string) => {
    if (currencyName === (await company.current)) return NO_RATES;
    const { operationDate: rateDate } = latest().form;
    const answer = await ask('getCurrencyRateAt', { currencyName, rateDate });
    if (!answer.ok) return undefined;
    return {
      equivalentRate: formatRate10(answer.equivalentRate, '1.00000'),
      exchangeRate: formatRate10(answer.exchangeRate, '1.00000'),
    };
  };
  const takeAccount = async (line: CostLine, chosen: ChosenAccount) => {
    const account = { account: accountLabel(chosen), accountId: String(chosen.id) };
    const others = latest().form.costs.filter(({ id }) => id !== line.id);
    if (findDuplicateExtraCostAccount([...others, { ...line, ...account }])) {
      setStatus({ state: 'error', message: duplicateAccount(account.account) });
      return null;
    }
    const currencyName = normalizeCurrencyCode(chosen.currencyName, (await company.current)!);
    // Without rates of its own the host takes those of the day, or says that there are none.
    return { ...account, currencyName, ...((await readRates(currencyName)) ?? NO_RATES) };
  };
  const pickAccount: FoundAccount = async (line, text) => {
    const account = await forShown(pick('account-picker', { search: text.trim() }));
    return account && takeAccount(line, account);
  };
  const findAccount: FoundAccount = async (line, text) => {
    const account = await accounts.find(text);
    return account ? takeAccount(line, account) : pickAccount(line, text);
  };

  /** A save waits for it. */
  const rating = useRef<Promise<void> | null>(null);
  const readAllRates = async () => {
    const { operationDate, costs } = latest().form;
    const currencies = [...new Set(costs.map(({ currencyName }) => currencyName).filter(Boolean))];
    const read = currencies.map(async (name) => [name, await readRates(name)] as const);
    const rates = new Map(await forShown(Promise.all(read)));
    if (rates.size === 0 || latest().form.operationDate !== operationDate) return;
    set((form) => ({ costs: form.costs.map((cost) => ({ ...cost, ...rates.get(cost.currencyName) })) }));
  };

  // ── checks ─────────────────────────────────────────────────────────────────────────────────────────────────

  const checkMaterials = (form: OperationState): DocumentProblem | undefined => {
    if (!materials.length) return undefined;
    for (const grid of materialGrids) {
      const fault = findMaterialFault(form[grid].filter(isFilled), materials);
      if (!fault) continue;
      // The unit comes with the material: there is no other cell to mend it in.
      return { message: fault.message, grid, cell: { rowId: fault.line.id, columnId: 'item' } };
    }
    return undefined;
  };

  const nameOf = (patternId: string) => patterns.find(({ id }) => id === patternId)?.nameAr;
  const { inputPatternId, outputPatternId } = shown.form;
  return {
    document: shown,
    titles: {
      consumed: nameOf(inputPatternId) || 'مواد أولية',
      produced: nameOf(outputPatternId) || 'مواد مصنعة',
    },
    materials,
    models,
    orders,
    chooseModel: (id) => {
      const model = findModel(id);
      if (model) void takePlan(applyManufacturingBom(model, findOrder(latest().form.productionOrderId)));
      else set({ bomId: '' });
    },
    chooseOrder: (id) => {
      const order = findOrder(id);
      if (order) void takePlan(applyProductionOrder(order, findModel(order.bomId)));
      else set({ productionOrderId: '' });
    },
    setDate: (operationDate) => {
      set({ operationDate });
      rating.current = readAllRates();
    },
    account: { find: findAccount, pick: pickAccount },
    baseCurrency,
    grids,
    print: async () => {
      for (const grid of Object.values(grids)) await grid.current?.settle();
      const { form } = latest();
      if (materialGrids.every((grid) => form[grid].some(isFilled))) return window.print();
      setStatus({ state: 'error', message: 'أدخل المواد الأولية والمصنعة قبل الطباعة' });
    },
  };
}
