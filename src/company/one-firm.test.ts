/**
 * One firm does everything, in any order. After each step its books must say what a plain book kept beside them says.
 *
 * SEED=7 makes another history, STEPS=300 a longer one. HISTORY='[…]' lives the steps that a failure has printed.
 */
import { expect, test } from 'vitest';
import { saveCashVoucher } from '../../tests/cash-voucher.ts';
import { openTestCompany } from '../../tests/company.ts';
import { readDifferences, readReports } from '../../tests/asked-reports.ts';
import { balancesOf, readBooks, type Books } from '../../tests/shown-books.ts';
import { followAccountCards } from '../accounting/account-card-changes.ts';
import { rebuildAccountingEngine } from '../accounting/engine.ts';
import { findWrongSettlements } from '../accounting/settlements/keep-settlements.ts';
import type { InvoiceRecord } from '../contract/invoice-records.ts';
import { allowSnapshots, withActiveCompanyClient, withCatalogClient } from '../data/clients.ts';
import { replaceDocumentService } from '../data/saving/document-services.ts';
import { deleteSqlServerDocument, saveSqlServerDocument } from '../data/saving/save-path.ts';
import type { SqlRow } from '../data/server/client.ts';
import { session } from '../data/session.ts';
import type { InvoiceKindName } from '../documents/invoices/invoice-kinds.ts';
import { readInvoices } from '../documents/invoices/read-invoices.ts';
import { readVouchers } from '../documents/journal/read-entries.ts';
import { deleteJournalEntry } from '../documents/journal/save-entry.ts';
import { readManufacturingOperationsFromDatabase } from '../documents/manufacturing/operations.ts';
import { readBeginningInventoryFromDatabase } from '../documents/stock/beginning-inventory.ts';
import { readTransferOperationsFromDatabase } from '../documents/stock/transfers.ts';
import { credit, debit, prepareEntries, saveEntry } from '../documents/testing/entries.ts';
import { line, saveInvoiceOf, startInvoices } from '../documents/testing/invoices.ts';
import { saveOperation, worked } from '../documents/testing/manufacturing.ts';
import { moved, opened, saveOpening, saveTransfer } from '../documents/testing/stock-documents.ts';
import { readMaterialQuantities } from '../inventory/material-quantities.ts';
import { getInventoryProfitReport } from '../inventory/profit-report.ts';
import { followStockCards } from '../inventory/stock-card-changes.ts';
import { NEGATIVE_STOCK } from '../inventory/stock-check.ts';
import { getInventoryValuation } from '../inventory/valuation.ts';
import { readAccountCardsFromDatabase } from '../masters/accounts.ts';
import { readMaterialCardsFromDatabase } from '../masters/materials.ts';
import { masterDataServices } from '../masters/services.ts';
import { saveAccount, saveMaterial, saveRate, saveWarehouse } from '../masters/testing/cards.ts';
import { oddNames } from '../masters/testing/odd-names.ts';
import { readWarehouseCardsFromDatabase } from '../masters/warehouses.ts';
import { createCustomDocumentPattern } from '../shared/documents/document-patterns.ts';
import { snapshotInvoicePattern } from '../shared/documents/pattern-snapshots.ts';
import { cardLabel } from '../shared/lookup.ts';
import { addDays } from '../shared/dates.ts';
import { moveClock, resetClock } from '../shared/testing/clock.ts';
import { createRandom } from '../shared/testing/random.ts';
import { round } from '../shared/values.ts';
import { blankInvoice, invoiceState, invoiceToSave } from '../ui/screens/invoice/invoice-form.ts';
import { withQuantity, withUnit } from '../ui/screens/invoice/invoice-lines.ts';
import { linesLeft, returnOf, withSource } from '../ui/screens/invoice/invoice-return.ts';
import { voucherState, voucherToSave } from '../ui/screens/voucher-entry/voucher-form.ts';
import { voucherVariants } from '../ui/screens/voucher-entry/voucher-variants.ts';
import { ensureAppSchema } from './catalog.ts';
import { executeBalanceRollover } from './rollover/run.ts';
import {
  FIRST_YEAR,
  makeHistory,
  MATERIALS,
  WAREHOUSES,
  type Card,
  type NewDocument,
  type Step,
} from './testing/any-history.ts';
import {
  amountsOf,
  currencyOf,
  keepBook,
  parties,
  setOffAmounts,
  TAX,
  type CurrencyName,
  type Document,
  type Documents,
  type Invoice,
  type Rates,
  type Return,
} from './testing/plain-book.ts';
import { answerPlainly, groupOf, type Question } from './testing/plain-reports.ts';

const { SEED = '1', STEPS = '120', HISTORY } = process.env;
/** How often all reports are asked. */
const EACH = 6;
/** Holds euros. */
const BANK = '132077';
/** Names what the year before has left. */
const CARRIED = -100;
/** For which a failure may look for a shorter history. */
const PATIENCE_MS = 100_000;

const groups = ['زيوت', 'حبوب'];
const currencies = ['USD', 'EUR', 'TRY'] as const;

type DocumentStep = Exclude<
  Step,
  { do: 'delete' | 'rename' | 'unit' | 'rate' | 'ask' | 'endYear' | 'atOnce' }
>;

interface OwnCard {
  id: number;
  /** Its place among the odd names. */
  as: number;
}

const numberOf = ({ as }: OwnCard): string => oddNames[as]![0];
const nameOf = ({ as }: OwnCard): string => oddNames[as]![1];

const labelOf = (card: OwnCard): string => cardLabel(numberOf(card), nameOf(card));

const kindOf = (document: Pick<Document, 'do'>, source?: object) => {
  if (document.do === 'transfer') return 'transfer-operation';
  if (document.do === 'produce') return 'manufacturing-operation';
  if (document.do === 'pay' || document.do === 'setOff') return 'journal-entry';
  if (document.do === 'open') return 'beginning-inventory';
  const { isSale } = (source ?? document) as Invoice;
  if (document.do === 'return') return isSale ? 'return-sales-invoice' : 'return-purchase-invoice';
  return isSale ? 'sales-invoice' : 'purchase-invoice';
};

const patternOf = ({ isSale, isBank, status, tax }: Invoice) => {
  const pattern = createCustomDocumentPattern(isSale ? 'sales' : 'purchase', isSale ? 'sales' : 'purchase');
  const ofTax = { none: [], onTop: ['useVat'], inside: ['useTtc'] }[tax];
  return {
    ...pattern,
    ...(isBank && { accounts: { ...pattern.accounts, cash: BANK } }),
    taxRate: TAX * 100,
    invoiceProperties: [
      ...pattern.invoiceProperties,
      ...ofTax,
      ...(status === 'offer' ? ['showPriceOffer'] : []),
    ],
  };
};

const isOfMixed = (document: Document): boolean =>
  'party' in document && parties[document.party]!.isMixed === true;

class Firm {
  private documents: Documents = new Map();
  private readonly ids = new Map<number, number>();
  private readonly cards: Record<Card, OwnCard[]> = { party: [], material: [], warehouse: [] };
  cartons: readonly number[] = Array.from({ length: MATERIALS }, () => 12);
  private readonly units = Array.from({ length: MATERIALS }, () => 'كرتونة');
  private readonly rates = { USD: [], EUR: [], TRY: [] } as Record<
    CurrencyName,
    { day: string; rate: number }[]
  >;
  private year = FIRST_YEAR;
  private retainedAccountId = 0;
  /** Of the years that followed. */
  readonly nextFiles: string[] = [];
  /** In this year. */
  private hasMovedRates = false;
  /** What rounding may have left in former years. */
  private carriedCrumbs = 0;

  get lastDay(): string {
    return `${this.year}-12-31`;
  }

  get middle(): string {
    return `${this.year}-06-30`;
  }

  private get databaseName(): string {
    return session.activeDatabase!.database;
  }

  private async query(statement: string): Promise<SqlRow[]> {
    return withActiveCompanyClient(async (client) => (await client.query(statement)).rows);
  }

  async begin(): Promise<void> {
    startInvoices();
    prepareEntries();
    followStockCards();
    followAccountCards();
    for (const kind of ['warehouse-card', 'material-card', 'account-card'] as const)
      replaceDocumentService(kind, masterDataServices[kind]);
    await withActiveCompanyClient(allowSnapshots);
    await this.setRate('EUR', '2026-01-01', 1.25);
    await this.setRate('TRY', '2026-01-01', 0.025);
    await saveAccount({ accountNumber: BANK, accountName: 'بنك اليورو', currencyName: 'EUR' });
    for (const [index, { isCustomer, currency }] of parties.entries()) {
      const { id } = await saveAccount({
        ...{ accountNumber: oddNames[index]![0], accountName: oddNames[index]![1], currencyName: currency },
        partyType: isCustomer ? 'customer' : 'supplier',
      });
      this.cards.party.push({ id, as: index });
    }
    for (let as = 0; as < MATERIALS; as += 1) {
      const [materialNumber, materialName] = oddNames[as + 3]!;
      const units = { unitName: 'قطعة', unit2Name: 'كرتونة', unit2Factor: String(this.cartons[0]) };
      const { id } = await saveMaterial({
        ...{ materialNumber, materialName, groupName: groups[groupOf(as)]! },
        ...units,
      });
      this.cards.material.push({ id, as: as + 3 });
    }
    for (let as = 0; as < WAREHOUSES; as += 1) {
      const [warehouseNumber, warehouseName] = oddNames[as + 5]!;
      const { id } = await saveWarehouse({ warehouseNumber, warehouseName });
      this.cards.warehouse.push({ id, as: as + 5 });
    }
  }

  // ── steps ──────────────────────────────────────────────────────────────────────────────────────────────────

  async take(step: Step): Promise<void> {
    if (step.do === 'rate') {
      this.hasMovedRates = true;
      await this.setRate(step.currency, step.day, step.rate);
    } else if (step.do === 'rename') await this.rename(step.card, step.index, step.as);
    else if (step.do === 'unit') await this.changeUnit(step);
    else if (step.do === 'delete') await this.delete(step.key);
    else if (step.do === 'ask') await this.ask(step);
    else if (step.do === 'endYear') await this.endYear();
    else if (step.do === 'atOnce') await this.saveAtOnce(step.documents);
    else await this.save(step);
    const wrong = await withActiveCompanyClient((client) => findWrongSettlements(client, 'USD'));
    if (wrong.length > 0) throw new Error(`Left wrong settlements behind: ${JSON.stringify(wrong)}`);
  }

  private async setRate(currency: 'EUR' | 'TRY', day: string, rate: number): Promise<void> {
    await saveRate(currency, day, rate);
    const others = this.rates[currency].filter((one) => one.day !== day);
    this.rates[currency] = [...others, { day, rate }].sort((one, other) => (one.day < other.day ? -1 : 1));
  }

  private rateOn(currency: CurrencyName, day: string): number {
    return this.rates[currency].findLast((one) => one.day <= day)?.rate ?? 1;
  }

  private ratesOn(day: string): Rates {
    return { USD: 1, EUR: this.rateOn('EUR', day), TRY: this.rateOn('TRY', day) };
  }

  private moneyAt(currencyName: CurrencyName, rate: number) {
    return { currencyName, equivalentRate: String(1 / rate), exchangeRate: String(rate) };
  }

  private async rename(card: Card, index: number, as: number): Promise<void> {
    if (this.cards[card].some((one) => one.as === as)) return;
    const own = this.cards[card][index]!;
    const [number, name] = oddNames[as]!;
    const { databaseName } = this;
    const isOwn = ({ id }: { id: number }) => id === own.id;
    if (card === 'party') {
      const stored = (await readAccountCardsFromDatabase(databaseName)).accounts.find(isOwn)!;
      await saveSqlServerDocument('account-card', { ...stored, accountNumber: number, accountName: name });
    } else if (card === 'material') {
      const stored = (await readMaterialCardsFromDatabase(databaseName)).materials.find(isOwn)!;
      await saveSqlServerDocument('material-card', { ...stored, materialNumber: number, materialName: name });
    } else {
      const stored = (await readWarehouseCardsFromDatabase(databaseName)).warehouses.find(isOwn)!;
      await saveSqlServerDocument('warehouse-card', {
        ...stored,
        warehouseNumber: number,
        warehouseName: name,
      });
    }
    own.as = as;
  }

  private async changeUnit({ material, ...changes }: Extract<Step, { do: 'unit' }>): Promise<void> {
    const { name = this.units[material]!, carton = this.cartons[material]! } = changes;
    // Some pieces of a carton would be another part of it.
    if (carton !== this.cartons[material] && this.hasPiecesBack(material)) return;
    const { materials } = await readMaterialCardsFromDatabase(this.databaseName);
    const stored = materials.find(({ id }) => id === this.cards.material[material]!.id)!;
    const cartons = this.cartons.with(material, carton);
    await this.unlessShort(this.documents, cartons, async () => {
      const units = { unit2Name: name, unit2Factor: String(carton) };
      await saveSqlServerDocument('material-card', { ...stored, ...units });
      this.units[material] = name;
    });
  }

  private hasPiecesBack(material: number): boolean {
    return [...this.documents.values()].some(
      (document) =>
        document.do === 'return' &&
        document.inPieces &&
        (this.documents.get(document.of) as Invoice).lines.some((line) => line.material === material),
    );
  }

  private returnsOf(key: number): [number, Return][] {
    return [...this.documents].filter(
      (entry): entry is [number, Return & { rates: Rates }] =>
        entry[1].do === 'return' && entry[1].of === key,
    );
  }

  private async delete(key: number): Promise<void> {
    const document = this.documents.get(key);
    if (!document) return;
    const source = document.do === 'return' ? this.documents.get(document.of) : undefined;
    const left = new Map(this.documents);
    left.delete(key);
    const id = this.ids.get(key)!;
    const deleteIt = () =>
      document.do === 'pay'
        ? deleteSqlServerDocument('journal-entry', id, {}, (entry) =>
            deleteJournalEntry(entry, document.amount > 0 ? 'receipt' : 'payment'),
          )
        : deleteSqlServerDocument(kindOf(document, source), id);
    if (this.returnsOf(key).length > 0) await this.expectRefusal(deleteIt);
    else await this.unlessShort(left, this.cartons, deleteIt);
  }

  /** An invoice of which something came back stays as it is. */
  private async expectRefusal(change: () => Promise<unknown>): Promise<void> {
    const before = await this.readDerived();
    await expect(change()).rejects.toThrow('لهذه الفاتورة مرتجع محفوظ');
    expect(await this.readDerived()).toEqual(before);
  }

  /** Does it where no warehouse would ever hold less than nothing. Else it must be refused. */
  private async unlessShort(
    documents: Documents,
    cartons: readonly number[],
    change: () => Promise<unknown>,
  ): Promise<void> {
    const { isShort, isUnclear } = keepBook(documents, { cartons });
    if (isUnclear) return;
    try {
      await change();
    } catch (error) {
      if (isShort && (error as { code?: string }).code === NEGATIVE_STOCK) return;
      throw error;
    }
    if (isShort) throw new Error('Goods have left that were never there');
    this.documents = documents;
    this.cartons = cartons;
  }

  private async save(step: DocumentStep): Promise<void> {
    const { key, ...typed } = step;
    if (typed.do === 'takeBack') {
      await this.takeBack(key, typed);
      return;
    }
    const document = this.asSaved(key, typed);
    const known = this.documents.has(key) ? this.ids.get(key) : undefined;
    if (this.returnsOf(key).length > 0) {
      await this.expectRefusal(() => this.send(document, known));
      return;
    }
    const documents = new Map(this.documents).set(key, document);
    await this.unlessShort(documents, this.cartons, async () => {
      this.ids.set(key, await this.send(document, known));
    });
    if (this.documents.has(key)) await this.saveAgain(key);
  }

  private asSaved<Typed extends Omit<NewDocument, 'key'>>(key: number, typed: Typed) {
    const before = this.documents.get(key);
    // What was posted stays so.
    const wasPosted = before?.do === 'pay' && !before.isDraft;
    return { ...typed, rates: this.ratesOn(typed.day), ...(wasPosted && { isDraft: false }) };
  }

  /** Where all of them may be saved, whoever comes first. */
  private async saveAtOnce(steps: readonly NewDocument[]): Promise<void> {
    let possible: Documents[] = [this.documents];
    for (const { key, ...typed } of steps) {
      const document = this.asSaved(key, typed);
      possible = possible.flatMap((documents) => [documents, new Map(documents).set(key, document)]);
    }
    const isHeld = steps.some(({ key }) => this.returnsOf(key).length > 0);
    if (isHeld || possible.some((documents) => keepBook(documents, this).isShort)) {
      for (const step of steps) await this.save(step);
      return;
    }
    const all = possible.at(-1)!;
    const saved = steps.map(async ({ key }) => {
      const known = this.documents.has(key) ? this.ids.get(key) : undefined;
      this.ids.set(key, await this.send(all.get(key) as NewDocument & { rates: Rates }, known));
    });
    const shown = steps.map(() => readDifferences(this.lastDay));
    await Promise.all([...saved, ...shown]);
    for (const differences of await Promise.all(shown))
      for (const difference of differences) expect(difference).toBeCloseTo(0, 2);
    this.documents = all;
    for (const { key } of steps) await this.saveAgain(key);
  }

  private async send(document: Exclude<Document, { do: 'return' | 'carry' }>, id?: number): Promise<number> {
    const { party, material, warehouse } = this.cards;
    const isKnown = id === undefined ? {} : { id };
    if (document.do === 'transfer') {
      const saved = await saveTransfer({
        ...{ ...isKnown, operationDate: document.day },
        fromWarehouseName: nameOf(warehouse[document.from]!),
        toWarehouseName: nameOf(warehouse[document.to]!),
        rows: document.lines.map((one) => moved(nameOf(material[one.material]!), one.quantity)),
      });
      return saved.id;
    }
    if (document.do === 'produce') {
      const named = (lines: typeof document.used) =>
        lines.map((one) => worked(nameOf(material[one.material]!), one.quantity));
      const saved = await saveOperation({
        ...{ ...isKnown, operationDate: document.day },
        outputWarehouseName: nameOf(warehouse[document.from]!),
        inputWarehouseName: nameOf(warehouse[document.to]!),
        consumedItems: named(document.used),
        producedItems: named(document.made),
        extraCosts: document.wages > 0 ? [{ account: '131', amount: document.wages }] : [],
      });
      return saved.id;
    }
    if (document.do === 'open') {
      const saved = await saveOpening({
        ...{ ...isKnown, entryDate: document.day, warehouseName: nameOf(warehouse[document.warehouse]!) },
        rows: document.lines.map((one) => opened(nameOf(material[one.material]!), one.quantity, one.cost)),
      });
      return saved.id;
    }
    const moneyOf = (currency: CurrencyName) => this.moneyAt(currency, document.rates[currency]);
    const moneyOfParty = (index: number) => moneyOf(parties[index]!.currency);
    if (document.do === 'setOff') {
      const [more, less] = setOffAmounts(document, document.rates);
      const valueOf = (index: number, amount: number) => amount * document.rates[parties[index]!.currency];
      const rest = round(valueOf(document.more, more) - valueOf(document.less, less), 2);
      const saved = await saveEntry({
        ...{ ...isKnown, entryDate: document.day, ...moneyOf('USD') },
        rows: [
          debit(numberOf(party[document.more]!), more, moneyOfParty(document.more)),
          credit(numberOf(party[document.less]!), less, moneyOfParty(document.less)),
          ...(rest ? [(rest > 0 ? credit : debit)('501', Math.abs(rest), moneyOf('USD'))] : []),
        ],
      });
      return saved.id;
    }
    if (document.do === 'pay') {
      const money = moneyOfParty(document.party);
      return saveCashVoucher(document.amount > 0 ? 'receipt' : 'payment', {
        ...{ ...isKnown, account: numberOf(party[document.party]!), entryDate: document.day },
        ...{ amount: Math.abs(document.amount), typed: moneyOf(document.currency), ofAccount: money },
        ...{ ofCash: moneyOf(document.isBank ? 'EUR' : 'USD'), isDraft: document.isDraft },
        ...(document.isBank && { cash: BANK }),
      });
    }
    const saved = await saveInvoiceOf(document.isSale ? 'sales-invoice' : 'purchase-invoice', {
      ...{
        ...isKnown,
        ...moneyOf(currencyOf(document)),
        supplier: nameOf(party[document.party]!),
        invoiceDate: document.day,
      },
      warehouseName: nameOf(warehouse[document.warehouse]!),
      paymentType: document.isCash ? 'نقدي' : 'آجل',
      patternId: document.isSale ? 'sales' : 'purchase',
      patternSnapshot: snapshotInvoicePattern(patternOf(document)),
      rows: document.lines.map((one) =>
        line(nameOf(material[one.material]!), one.quantity, one.price, {
          ...(one.warehouse !== undefined && { warehouse: labelOf(warehouse[one.warehouse]!) }),
          unit: one.isCarton ? this.units[one.material]! : 'قطعة',
          giftQuantity: one.gifts,
          discountPercent: one.discountPercent,
        }),
      ),
      documentStatus: document.status === 'draft' ? 'draft' : '',
      adjustmentRows: [
        { account: document.isSale ? '43' : '34', discountPercent: document.discountPercent },
        { account: document.isSale ? '601' : '33', additionPercent: document.additionPercent },
      ].filter(({ discountPercent, additionPercent }) => discountPercent || additionPercent),
    });
    const owed = amountsOf(document).reduce((sum, { goods, tax }) => sum + goods + tax, 0);
    expect(saved.totalForeign).toBeCloseTo(owed, 1);
    return saved.id;
  }

  private async readInvoice(kind: InvoiceKindName, id: number, exceptId: string | null = null) {
    const options = {
      show: { id: String(id) },
      ...(!kind.startsWith('return') && { returned: { exceptId } }),
    };
    const answer = await readInvoices(this.databaseName, kind, options);
    return { ...answer, invoice: answer.invoices[0]! };
  }

  private async takeBack(
    key: number,
    { of, day, isAll, inPieces = false }: Omit<Extract<Step, { do: 'takeBack' }>, 'key'>,
  ): Promise<void> {
    const source = this.documents.get(of);
    if (source?.do !== 'invoice' || source.status !== 'posted' || source.day > day || this.documents.has(key))
      return;
    const before = this.returnsOf(of).map(([, one]) => one.quantities);
    /** How many of what is counted make one of what was sold. */
    const counts = source.lines.map(({ material, isCarton }) =>
      inPieces && isCarton && !isAll ? this.cartons[material]! : 1,
    );
    const quantities = source.lines.map(({ quantity, gifts }, index) => {
      const left = quantity - before.reduce((sum, one) => sum + one[index]!, 0);
      if (isAll) return Math.abs(left) < 1e-6 ? 0 : left;
      return gifts > 0 ? 0 : Math.floor((left * counts[index]!) / 2 + 1e-6) / counts[index]!;
    });
    if (quantities.every((quantity) => quantity === 0)) return;

    const { databaseName } = this;
    const kind = kindOf(source) as InvoiceKindName;
    const { materials } = await readMaterialCardsFromDatabase(databaseName);
    const { invoice, returned, left } = await this.readInvoice(kind, this.ids.get(of)!);
    const lines = linesLeft(invoice, returned!, materials).flatMap((one) => {
      const [index, material] = [one.id - 1, materials.find(({ id }) => String(id) === one.materialId)];
      const [quantity, count, { isCarton, material: of }] = [
        quantities[index]!,
        counts[index]!,
        source.lines[index]!,
      ];
      if (quantity === 0 || isAll) return quantity === 0 ? [] : [one];
      const counted = { ...one, unit: isCarton && count === 1 ? this.units[of]! : 'قطعة' };
      const priced = { ...counted, ...(counted.unit !== one.unit && withUnit(counted, material)) };
      return [{ ...priced, ...withQuantity(priced, String(round(quantity * count, 6)), material) }];
    });
    const own = createCustomDocumentPattern(source.isSale ? 'salesReturn' : 'purchaseReturn');
    const state = {
      ...blankInvoice(own, source.isSale, 'USD'),
      ...{ invoiceDate: day, left },
      ...returnOf(invoice, returned!, lines, own, source.isSale),
    };
    const document: Document = {
      do: 'return',
      day,
      of,
      inPieces,
      quantities,
      rates: source.rates,
      dayRates: this.ratesOn(day),
    };
    await this.unlessShort(new Map(this.documents).set(key, document), this.cartons, async () => {
      const form = invoiceToSave(state, true);
      const saved = await saveSqlServerDocument(kindOf(document, source) as InvoiceKindName, form);
      this.ids.set(key, saved.id);
    });
    if (this.documents.has(key)) await this.saveAgain(key);
  }

  /** As the window does it that has read the document and changes nothing. */
  private async saveAgain(key: number): Promise<void> {
    const before = await this.readDerived();
    const document = this.documents.get(key)!;
    const id = this.ids.get(key)!;
    const { databaseName } = this;
    const show = { show: { id: String(id) } };
    if (document.do === 'transfer') {
      const [stored] = (await readTransferOperationsFromDatabase(databaseName, show)).operations;
      await saveSqlServerDocument('transfer-operation', stored!);
    } else if (document.do === 'produce') {
      const [stored] = (await readManufacturingOperationsFromDatabase(databaseName, show)).operations;
      await saveSqlServerDocument('manufacturing-operation', stored!);
    } else if (document.do === 'open') {
      const [stored] = (await readBeginningInventoryFromDatabase(databaseName, show)).entries;
      await saveSqlServerDocument('beginning-inventory', stored!);
    } else if (document.do === 'pay' || document.do === 'setOff') {
      const type = document.do === 'setOff' ? 'journal' : document.amount > 0 ? 'receipt' : 'payment';
      const [stored] = (await readVouchers(databaseName, type, show)).entries;
      const form = voucherToSave(
        voucherState(stored!, null, voucherVariants[type].cash),
        voucherVariants[type],
      );
      await saveSqlServerDocument('journal-entry', { ...form, id, voucherType: type });
    } else {
      const source = (document.do === 'return' ? this.documents.get(document.of) : document) as Invoice;
      const kind = kindOf(document, source) as InvoiceKindName;
      const { invoice } = await this.readInvoice(kind, id);
      const state = invoiceState(invoice, null, source.isSale, null);
      if (document.do === 'return') {
        const of = await this.readInvoice(
          kindOf(source) as InvoiceKindName,
          this.ids.get(document.of)!,
          String(id),
        );
        Object.assign(state, { lines: withSource(state.lines, of.invoice, of.returned!), left: of.left });
      }
      await saveSqlServerDocument(kind, { ...invoiceToSave(state, document.do === 'return'), id });
      if (document.do === 'invoice') this.expectAsTyped(document, invoice);
    }
    expect(await this.readDerived()).toEqual(before);
  }

  private expectAsTyped(document: Invoice, { rows, invoiceDate, supplier }: InvoiceRecord): void {
    expect({ invoiceDate, supplier }).toEqual({
      invoiceDate: document.day,
      supplier: nameOf(this.cards.party[document.party]!),
    });
    expect(
      rows.map(({ item, unit, quantity, price, giftQuantity }) => [
        item,
        unit,
        ...[quantity, price, giftQuantity].map(Number),
      ]),
    ).toEqual(
      document.lines.map(({ material, isCarton, quantity, price, gifts }) => [
        nameOf(this.cards.material[material]!),
        isCarton ? this.units[material] : 'قطعة',
        ...[quantity, price, gifts],
      ]),
    );
  }

  // ── what must hold ─────────────────────────────────────────────────────────────────────────────────────────

  /** All that is worked out of documents and cards. */
  async readDerived(): Promise<unknown> {
    return Promise.all([
      this
        .query(`SELECT p.source_type, p.source_id, l.account_id, SUM(l.base_debit) AS debit, SUM(l.base_credit) AS credit
FROM accounting_auto_posting_lines AS l INNER JOIN accounting_auto_postings AS p ON p.id = l.posting_id
GROUP BY p.source_type, p.source_id, l.account_id ORDER BY p.source_type, p.source_id, l.account_id`),
      this.query(`SELECT e.id, l.account_id, SUM(l.debit) AS debit, SUM(l.credit) AS credit
FROM journal_entry_lines AS l INNER JOIN journal_entries AS e ON e.id = l.entry_id
GROUP BY e.id, l.account_id ORDER BY e.id, l.account_id`),
      this.query(`SELECT source_type, source_id, material_id, warehouse_id, SUM(quantity_delta) AS quantity,
ROUND(SUM(value_delta_base), 6) AS value FROM inventory_cost_movements
GROUP BY source_type, source_id, material_id, warehouse_id ORDER BY source_type, source_id, material_id, warehouse_id`),
      this
        .query(`SELECT invoice_type, invoice_id, payment_source_type, payment_source_id, party_account_id, allocation_date,
  invoice_foreign_amount, payment_foreign_amount, realized_fx_base FROM accounting_invoice_settlements
ORDER BY invoice_type, invoice_id, payment_source_type, payment_source_id, allocation_date`),
    ]);
  }

  /** Since the year's first day, by what is there: drafts count on purpose. */
  private earnedUntil(day: string): number {
    const book = keepBook(this.documents, { cartons: this.cartons, toDay: day, withDrafts: true });
    const { box, euros, taxPaid, taxCharged, capital, owed, stock } = book;
    const inBase = owed.map((amount, index) => amount * this.rateOn(parties[index]!.currency, day));
    return [...inBase, ...[...stock.values()].map(({ value }) => value)].reduce(
      (sum, amount) => sum + amount,
      box + euros * this.rateOn('EUR', day) + taxPaid - taxCharged - capital,
    );
  }

  /** Whatever is filtered, reports show what the plain book has under the same filter. */
  private async ask(question: Question): Promise<void> {
    const { party, material, warehouse, currency = '', fromDate, toDate } = question;
    const [account, goods] = [this.cards.party[party]!, this.cards.material[material]!];
    const shown = await readReports({
      ...{ fromDate, toDate, currencyName: currency },
      party: { id: account.id, accountNumber: numberOf(account) },
      material: { id: goods.id, materialName: nameOf(goods), groupName: groups[groupOf(material)]! },
      warehouseName: nameOf(this.cards.warehouse[warehouse]!),
    });
    const { quantities, amounts } = answerPlainly(this.documents, this.cartons, question);
    if (!this.hasMovedRates || ![...this.documents.values()].some(isOfMixed))
      amounts['earned in the period'] = this.earnedUntil(toDate) - this.earnedUntil(addDays(fromDate, -1));
    const wrong = [
      ...Object.entries(quantities).map((expected) => [...expected, 1e-4] as const),
      ...Object.entries(amounts).map((expected) => [...expected, this.crumbs()] as const),
    ].filter(([what, amount, crumbs]) => !(Math.abs(shown.get(what)! - amount) <= crumbs));
    const problems = wrong.map(([what, amount]) => `${what}: ${shown.get(what)}, not ${amount}`);
    if (problems.length > 0) throw new Error(problems.join('\n'));
  }

  async check(toDate: string): Promise<void> {
    const { cartons } = this;
    const book = keepBook(this.documents, { cartons, toDay: toDate });
    /** Final accounts count drafts on purpose. */
    const planned = keepBook(this.documents, { cartons, toDay: toDate, withDrafts: true });
    const problems: string[] = [];
    const crumbs = this.crumbs();
    const compare = (what: string, found: number, expected: number, most = crumbs) => {
      if (!(Math.abs(found - expected) <= most)) problems.push(`${what}: ${found}, not ${expected}`);
    };
    const shown = await readBooks(toDate);
    const { balances, final } = shown;
    const summed = balancesOf(shown.summed.rows);
    compare('the box', balances.get('131') ?? 0, planned.box);
    compare('the box in the list of balances', summed.get('131') ?? 0, book.box);
    compare('the box in its ledger', (await shown.ledger('131'))?.balance ?? 0, book.box);
    compare('VAT paid', balances.get('125') ?? 0, book.taxPaid);
    compare('VAT charged', -(balances.get('231') ?? 0), book.taxCharged);
    const inBank = planned.euros * this.rateOn('EUR', toDate);
    compare('the bank', balances.get(BANK) ?? 0, inBank);
    compare('the bank in its ledger', (await shown.ledger(BANK, 'EUR'))?.balance ?? 0, book.euros);
    let worth = planned.box + inBank + planned.taxPaid - planned.taxCharged - planned.capital;
    for (const [index, owed] of book.owed.entries()) {
      const number = numberOf(this.cards.party[index]!);
      if (parties[index]!.isMixed) {
        const inBase = await this.readWorth(shown, number, toDate);
        worth += inBase;
        compare(`what ${number} owes in the final accounts`, balances.get(number) ?? 0, inBase);
        // Else it depends on what has paid what.
        if (!this.hasMovedRates)
          compare(`what ${number} owes`, inBase, owed * this.rateOn(parties[index]!.currency, toDate));
        continue;
      }
      const inBase = planned.owed[index]! * this.rateOn(parties[index]!.currency, toDate);
      worth += inBase;
      compare(`what ${number} owes in the final accounts`, balances.get(number) ?? 0, inBase);
      compare(`what ${number} owes in his ledger`, (await shown.ledger(number))?.balance ?? 0, owed);
    }
    const [valuation, profit, quantities] = await withActiveCompanyClient(async (client) => [
      await getInventoryValuation(client, { toDate }),
      await getInventoryProfitReport(client, { toDate }),
      await Promise.all(
        this.cards.warehouse.map((card) =>
          readMaterialQuantities(client, {
            materialIds: this.cards.material.map(({ id }) => id),
            warehouseName: nameOf(card),
          }),
        ),
      ),
    ]);
    for (const [warehouse, place] of this.cards.warehouse.entries()) {
      for (const [material, { id }] of this.cards.material.entries()) {
        const held = book.stock.get(`${warehouse}/${material}`) ?? { quantity: 0, value: 0 };
        worth += held.value;
        const row = valuation.rows.find(
          (one) => Number(one.materialId) === id && Number(one.warehouseId) === place.id,
        );
        const what = `${nameOf(this.cards.material[material]!)} in ${nameOf(place)}`;
        compare(what, row?.quantity ?? 0, held.quantity, 1e-4);
        compare(`the value of ${what}`, row?.inventoryValueBase ?? 0, held.value);
        if (toDate !== this.lastDay) continue;
        const asked = quantities[warehouse]!.find(({ materialId }) => Number(materialId) === id);
        compare(`${what}, as asked by windows`, asked?.quantity ?? 0, held.quantity, 1e-4);
      }
    }
    for (const rows of [profit.invoiceRows, profit.materialRows]) {
      compare(
        'sales',
        rows.reduce((sum, row) => sum + row.revenue, 0),
        book.revenue,
      );
      compare(
        'cost of sales',
        rows.reduce((sum, row) => sum + row.cost, 0),
        book.cost,
      );
    }
    compare('what was earned', final.profitLoss.netProfit, worth);
    compare('trial balance', final.trialBalance.difference, 0, 0.001);
    compare('balance sheet', final.balanceSheet.result, 0, 0.001);
    const below = await this.query(
      'SELECT 1 FROM inventory_cost_movements WHERE balance_quantity < -0.000001',
    );
    compare('warehouses with less than nothing', below.length, 0, 0);
    if (problems.length > 0) throw new Error(`On ${toDate}:\n${problems.join('\n')}`);
  }

  /** In dollars, of an account that has ledgers in several currencies. */
  private async readWorth({ ledger }: Books, accountNumber: string, toDate: string): Promise<number> {
    const worth = currencies.map(
      async (name) => ((await ledger(accountNumber, name))?.balance ?? 0) * this.rateOn(name, toDate),
    );
    return (await Promise.all(worth)).reduce((sum, amount) => sum + amount, 0);
  }

  /** What is there can leave, and leaves nothing behind. Deleted, it was never sold. */
  async sellEverything(): Promise<void> {
    const before = await this.readDerived();
    const { stock } = keepBook(this.documents, this);
    const keys: number[] = [];
    for (let warehouse = 0; warehouse < WAREHOUSES; warehouse += 1) {
      const lines = Array.from({ length: MATERIALS }, (_, material) => ({
        ...{ material, isCarton: false, gifts: 0, price: 1, discountPercent: 0 },
        quantity: round(stock.get(`${warehouse}/${material}`)?.quantity ?? 0, 6),
      })).filter(({ quantity }) => quantity > 0);
      if (lines.length === 0) continue;
      const key = -1 - warehouse;
      keys.push(key);
      await this.take({
        ...{ do: 'invoice', key, day: `${this.year}-12-${29 + warehouse}`, party: 0, warehouse, lines },
        ...{ isSale: true, isCash: true, status: 'posted', tax: 'none' },
        ...{ discountPercent: 0, additionPercent: 0 },
      });
    }
    await this.check(this.lastDay);
    for (const key of keys) await this.delete(key);
    expect(await this.readDerived()).toEqual(before);
  }

  async rebuild(): Promise<void> {
    const kept = await this.readDerived();
    const { databaseName } = this;
    await withActiveCompanyClient((client) =>
      rebuildAccountingEngine(client, { databaseName, baseCurrencyName: 'USD' }),
    );
    expect(await this.readDerived()).toEqual(kept);
  }

  async endYear(): Promise<void> {
    if (!this.retainedAccountId) {
      await withCatalogClient(ensureAppSchema);
      await withCatalogClient((client) =>
        client.query(`DELETE FROM morvane_companies; INSERT INTO morvane_companies (database_name, descriptive_name, currency_name)
VALUES ('${this.databaseName}', N'شركة', N'USD')`),
      );
      const { id } = await saveAccount({ accountNumber: '21201', accountName: 'أرباح مدورة' });
      this.retainedAccountId = id;
    }
    const { retainedAccountId } = this;
    const { box, euros, taxPaid, taxCharged, stock, ...book } = keepBook(this.documents, this);
    const owed = await this.readOwed(book.owed);
    const ended = session.activeDatabase!;
    const { targetCompany } = await executeBalanceRollover(ended, { retainedAccountId });
    const next = { ...ended, ...targetCompany };
    this.nextFiles.push(targetCompany.database);
    const { documents } = this;
    session.activeDatabase = ended;
    await this.correctEndedYear();
    this.documents = documents;
    session.activeDatabase = next;
    await withActiveCompanyClient(allowSnapshots);
    await this.checkOpening(owed);
    this.carriedCrumbs = this.crumbs();
    const rates = this.ratesOn(this.lastDay);
    this.year += 1;
    this.hasMovedRates = false;
    const day = `${this.year}-01-01`;
    this.documents = new Map([
      [CARRIED, { do: 'carry', day, rates, owed, box, euros, taxPaid, taxCharged, stock }],
    ]);
  }

  /** Its own file says so, and the next one has begun without it. */
  private async correctEndedYear(): Promise<void> {
    const day = this.middle;
    const sale = {
      do: 'invoice',
      isSale: true,
      party: 1,
      warehouse: 0,
      tax: 'onTop',
      status: 'posted',
    } as const;
    const line = { material: 0, isCarton: false, quantity: 1, gifts: 0, price: 10, discountPercent: 0 };
    const whole = { isCash: false, discountPercent: 0, additionPercent: 0 };
    await this.save({ ...sale, ...whole, key: -10, day, isSale: false, lines: [line] });
    await this.save({ ...sale, ...whole, key: -11, day, lines: [{ ...line, price: 15 }] });
    await this.save({ do: 'pay', key: -12, day, party: 1, currency: 'TRY', amount: 300, isDraft: false });
    await this.check(this.lastDay);
  }

  /** Who trades in several currencies owes what the year before says, where rates have moved. */
  private async readOwed(owed: readonly number[]): Promise<number[]> {
    const shown = await readBooks(this.lastDay);
    return Promise.all(
      owed.map(async (amount, index) => {
        const { currency, isMixed } = parties[index]!;
        if (!isMixed || !this.hasMovedRates) return amount;
        const worth = await this.readWorth(shown, numberOf(this.cards.party[index]!), this.lastDay);
        return worth / this.rateOn(currency, this.lastDay);
      }),
    );
  }

  private async checkOpening(allOwed: readonly number[]): Promise<void> {
    const book = keepBook(this.documents, this);
    const { balances, final } = await readBooks(`${this.year + 1}-01-01`);
    const expected: [string, number][] = [
      ['131', book.box],
      [BANK, book.euros * this.rateOn('EUR', this.lastDay)],
      ['125', book.taxPaid],
      ['231', -book.taxCharged],
      ...allOwed.map((owed, index): [string, number] => [
        numberOf(this.cards.party[index]!),
        owed * this.rateOn(parties[index]!.currency, this.lastDay),
      ]),
    ];
    const crumbs = this.crumbs();
    const wrong = expected.filter(
      ([number, amount]) => !(Math.abs((balances.get(number) ?? 0) - amount) <= crumbs),
    );
    expect(
      wrong.map(([number, amount]) => `${number} opens with ${balances.get(number)}, not ${amount}`),
    ).toEqual([]);
    expect(Math.abs(final.profitLoss.netProfit)).toBeLessThan(crumbs);
    const { rows } = await withActiveCompanyClient((client) => getInventoryValuation(client));
    const held = [...book.stock.values()].filter(({ quantity }) => quantity > 0);
    expect(rows.length).toBe(held.length);
    const sum = (amounts: readonly number[]) => amounts.reduce((all, amount) => all + amount, 0);
    expect(sum(rows.map(({ quantity }) => quantity))).toBeCloseTo(
      sum(held.map(({ quantity }) => quantity)),
      4,
    );
    const value = sum(rows.map(({ inventoryValueBase }) => inventoryValueBase));
    expect(Math.abs(value - sum(held.map((one) => one.value)))).toBeLessThan(crumbs);
  }

  /** What rounding may leave. */
  private crumbs(): number {
    return this.carriedCrumbs + 0.02 * (this.documents.size + 2);
  }
}

interface Failure {
  problem: string;
  /** So many steps. */
  after: number;
  /** Only what comes after all steps has failed. */
  isAtEnd: boolean;
}

/** Answers what is wrong. Whoever looks for the same failure again looks there alone. */
async function live(steps: readonly Step[], known?: Failure): Promise<Failure | null> {
  const company = await openTestCompany({ complete: true });
  // Later: whoever keeps the prepared company for a day would throw it away.
  moveClock(Number(SEED));
  let after = 0;
  let isAtEnd = false;
  const firm = new Firm();
  try {
    await firm.begin();
    for (const step of steps) {
      after += 1;
      await firm.take(step);
      if (after % EACH === 0 && !known)
        await firm.check(after % (2 * EACH) === 0 ? firm.lastDay : firm.middle);
    }
    await firm.check(firm.middle);
    await firm.check(firm.lastDay);
    if (known && !known.isAtEnd) return null;
    isAtEnd = true;
    await firm.sellEverything();
    await firm.rebuild();
    await firm.endYear();
    return null;
  } catch (error) {
    const problem = error instanceof Error ? (error.stack ?? error.message) : String(error);
    return { problem, after, isAtEnd };
  } finally {
    resetClock();
    await company.close();
    for (const file of firm.nextFiles) await company.server.dropDatabase(file);
  }
}

const countYears = (steps: readonly Step[]): number => steps.filter((step) => step.do === 'endYear').length;

/** Leaves out half of the steps, then a quarter and so on, as long as it still fails. */
async function shorten(steps: readonly Step[], failure: Failure): Promise<readonly Step[]> {
  const start = performance.now();
  let shortest = steps;
  for (let size = Math.ceil(steps.length / 2); size > 0; size = size > 1 ? Math.ceil(size / 2) : 0) {
    for (let from = 0; from < shortest.length;) {
      if (performance.now() - start > PATIENCE_MS) return shortest;
      const fewer = shortest.toSpliced(from, size);
      // What follows on the end of a year belongs to the next one.
      const isPossible = countYears(fewer) === countYears(shortest);
      if (isPossible && (await live(fewer, failure))) shortest = fewer;
      else from += size;
    }
  }
  return shortest;
}

test('whatever a firm does, its books say what a plain book says', async () => {
  const steps = HISTORY
    ? (JSON.parse(HISTORY) as Step[])
    : makeHistory(createRandom(Number(SEED)), Number(STEPS), oddNames.length);
  const failure = await live(steps);
  if (!failure) return;
  console.log(`After ${failure.after} steps: ${failure.problem}`);
  const shortest = await shorten(steps.slice(0, failure.after), failure);
  const told = shortest.map((step) => JSON.stringify(step)).join(',\n');
  const { problem } = (await live(shortest, failure)) ?? failure;
  throw new Error(`SEED=${SEED}\n${problem}\nHISTORY='[${told}]'`);
}, 600_000);
