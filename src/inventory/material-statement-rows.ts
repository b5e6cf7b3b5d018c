/** From the lines of documents to the rows of a material's statement: running quantities, and amounts in one currency. */
import { isSameCurrency, type CurrencyRatePair } from '../shared/currencies/currency-rates.ts';
import { convertAmountBetweenRates } from '../shared/documents/journal-lines.ts';
import type { MaterialStatementRow } from '../shared/stock/statement-sources.ts';
import { normalizeKeyText } from '../shared/lookup.ts';
import { normalizeUnitName, preferredUnitLabel } from '../shared/stock/units.ts';

/** Quantities closer to zero than this are what adding decimals leaves behind. */
const CRUMB = 0.0001;
const dropCrumbs = (quantity: number): number => (Math.abs(quantity) < CRUMB ? 0 : quantity);

/** As its document has it: the price in the document's currency, the average cost in the base currency. */
export interface StatementLine extends Omit<MaterialStatementRow, 'balance' | 'averageCost'> {
  averageCostBase: number | null;
  currencyName: string;
  rates: CurrencyRatePair;
}

export interface BalancedLine extends StatementLine {
  balance: number;
}

export interface StatementOpening {
  unit: string;
  quantity: number;
}

interface StatementScope {
  fromDate: string;
  /** Only movements in this unit. */
  unitName: string;
  /** The material's own unit, as its card writes it. */
  ownUnitName: string;
  unitFactors: UnitFactors;
}

/** Base units in one of each unit, by its key text. */
type UnitFactors = ReadonlyMap<string, number>;

const factorOf = (unit: string, factors: UnitFactors): number => factors.get(normalizeKeyText(unit)) ?? 1;

/**
 * The newest first, and last what came before the period. All in the material's own unit: bought by the carton and sold by the
 * piece, it has one balance, the one of the stock reports. Who asks for a unit sees only what was moved in that one.
 */
export function buildMaterialStatementRows(
  lines: readonly StatementLine[],
  openings: readonly StatementOpening[],
  { fromDate, unitName, ownUnitName, unitFactors }: StatementScope,
): BalancedLine[] {
  /** Of a material without a card there may be several. */
  const balances = new Map<string, { unit: string; quantity: number }>();
  const count = (unit: string) => {
    if (unitName && normalizeUnitName(unit) !== normalizeUnitName(unitName)) return null;
    const shown = unitName || !ownUnitName ? preferredUnitLabel(unit, ownUnitName) : ownUnitName;
    const key = normalizeUnitName(shown);
    const balance = balances.get(key) ?? { unit: shown, quantity: 0 };
    balances.set(key, balance);
    return { balance, factor: unitName ? 1 : factorOf(unit, unitFactors) };
  };
  /** By the texts of the lines: 20,000 of them write a few units. Null: another unit is wanted. */
  const found = new Map<string, ReturnType<typeof count>>();
  const countOnce = (unit: string) => {
    const known = found.get(unit);
    if (known !== undefined) return known;
    const counted = count(unit);
    found.set(unit, counted);
    return counted;
  };
  for (const { unit, quantity } of openings) {
    const counted = countOnce(unit);
    if (!counted) continue;
    counted.balance.quantity = dropCrumbs(counted.balance.quantity + quantity * counted.factor);
  }
  const before = [...balances.values()].filter(({ quantity }) => quantity !== 0);
  const rows = before.map(({ unit, quantity }) => openingRow(fromDate, unit, quantity));
  for (const line of lines) {
    const counted = countOnce(line.unit);
    if (!counted) continue;
    const { balance, factor } = counted;
    const [quantityIn, quantityOut] = [line.quantityIn * factor, line.quantityOut * factor];
    balance.quantity = dropCrumbs(balance.quantity + quantityIn - quantityOut);
    rows.push({
      ...line,
      ...{ unit: balance.unit, quantityIn, quantityOut, balance: balance.quantity },
      price: line.price && line.price / factor,
    });
  }
  return rows.reverse();
}

const openingRow = (date: string, unit: string, balance: number): BalancedLine => ({
  ...{ sourceId: 'opening-balance', date, voucher: '-', documentId: '', lineId: '' },
  ...{ statement: 'رصيد قبل الفترة', warehouseName: '', unit, quantityIn: 0, quantityOut: 0, balance },
  ...{ price: null, averageCostBase: null, currencyName: '', rates: baseRates },
});

/** To all rows of what came before the period. */
export const attachOpeningCost = (
  rows: readonly BalancedLine[],
  averageCostBase: number | null,
): BalancedLine[] =>
  rows.map((row) => (row.sourceId === 'opening-balance' ? { ...row, averageCostBase } : row));

/** Costing knows what a base unit costs. Beside the price and the quantities of its row a cost is that of the row's unit. */
export const costByUnit = (rows: readonly BalancedLine[], unitFactors: UnitFactors): BalancedLine[] =>
  rows.map((row) => ({
    ...row,
    averageCostBase: row.averageCostBase && row.averageCostBase * factorOf(row.unit, unitFactors),
  }));

// ── the currency that is shown ───────────────────────────────────────────────────────────────────────────────

const baseRates: CurrencyRatePair = { equivalentRate: 1, exchangeRate: 1 };

export const missingDisplayRateError = (currencyName: string, date: string): Error =>
  new Error(`لا يوجد سعر صرف تاريخي محفوظ لـ ${currencyName} بتاريخ ${date}`);

/** A row needs the rate of its day only where it has an amount in another currency. */
export function convertStatementRowsToDisplayCurrency(
  rows: readonly BalancedLine[],
  baseCurrencyName: string,
  displayCurrencyName: string,
  findRates: (date: string) => CurrencyRatePair | null,
): MaterialStatementRow[] {
  const isBase = isSameCurrency(displayCurrencyName, baseCurrencyName);
  const ratesAt = (date: string) => {
    const rates = isBase ? baseRates : findRates(date);
    if (!rates) throw missingDisplayRateError(displayCurrencyName, date);
    return rates;
  };
  const convert = (amount: number, from: CurrencyRatePair, date: string) => {
    if (isBase && from === baseRates) return amount;
    const to = ratesAt(date);
    return convertAmountBetweenRates(
      amount,
      ...([from.equivalentRate, from.exchangeRate, to.equivalentRate, to.exchangeRate] as const),
    );
  };
  const currencies = new Map<string, { isBase: boolean; isShown: boolean }>();
  const describe = (name: string) => {
    const source = name || baseCurrencyName;
    const known = currencies.get(source);
    if (known) return known;
    const currency = {
      isBase: isSameCurrency(source, baseCurrencyName),
      isShown: isSameCurrency(source, displayCurrencyName),
    };
    currencies.set(source, currency);
    return currency;
  };
  return rows.map(({ averageCostBase, currencyName, rates, ...row }) => {
    const source = describe(currencyName);
    const isReady = row.price === null || source.isShown;
    return {
      ...row,
      price: isReady ? row.price : convert(row.price!, source.isBase ? baseRates : rates, row.date),
      averageCost: averageCostBase === null ? null : convert(Math.abs(averageCostBase), baseRates, row.date),
    };
  });
}
