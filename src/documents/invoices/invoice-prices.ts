/** The prices that invoices leave behind, and what they suggest for the next one. */
import type { SuggestedPrice, SuggestedPriceRequest } from '../../contract/invoices.ts';
import { withCompanyClient } from '../../data/clients.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { getActiveDatabaseName, requireActiveDatabaseName } from '../../data/session.ts';
import { readDayRates } from '../../masters/day-rates.ts';
import { jsonRows, rowsFrom } from '../../schema/engine/json-rows.ts';
import { invoicePriceObservations, materialCustomerPrices } from '../../schema/invoices.ts';
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import { todayIsoDate, toIsoDate } from '../../shared/dates.ts';
import {
  UNIT_PRICE_DECIMALS,
  type InvoicePatternPolicy,
} from '../../shared/documents/invoice-calculation.ts';
import type { InvoiceSourceType } from '../../shared/documents/posting-rules.ts';
import { normalizeKey, normalizeKeyText } from '../../shared/lookup.ts';
import { cleanNumber, wholeNumber } from '../../shared/numbers.ts';
import { readUnitFactors } from '../../shared/stock/units.ts';
import { cleanText, round } from '../../shared/values.ts';

interface ObservedDocument {
  /** Returns leave no prices. */
  invoiceType: InvoiceSourceType | 'beginning_inventory';
  invoiceId: number;
  partyAccountId: number | null;
  currencyName: string;
  exchangeRate: number;
  invoiceDate: string;
  calculation: { policy: InvoicePatternPolicy };
  lines: readonly { materialId: number | null; unitName: string; price: number }[];
}

type Observation = 'customer_price' | 'last_purchase_price';

function getObservationType({ calculation, invoiceType }: ObservedDocument): Observation | null {
  const { affectsCustomerPrice, affectsLastPurchasePrice } = calculation.policy;
  if (invoiceType === 'sales_invoice') return affectsCustomerPrice ? 'customer_price' : null;
  const brings = invoiceType === 'purchase_invoice' || invoiceType === 'beginning_inventory';
  return brings && affectsLastPurchasePrice ? 'last_purchase_price' : null;
}

/** Of several lines with one key the last counts. */
const lastOf = <Row>(rows: readonly Row[], keyOf: (row: Row) => string): Row[] => [
  ...new Map(rows.map((row) => [keyOf(row), row])).values(),
];

const observedColumns = ['material_id', 'unit_name', 'unit_price'] as const;

const LOG = `INSERT INTO dbo.invoice_price_observations (observation_type, invoice_type, invoice_id, party_account_id,
  currency_name, exchange_rate, document_date, pattern_id, ${observedColumns.join(', ')})
SELECT $2, $3, $4, $5, $6, $7, $8, $9, ${observedColumns.join(', ')}
FROM ${rowsFrom('$1', invoicePriceObservations, observedColumns)} AS r`;

const LAST_PURCHASE = `UPDATE m SET last_purchase_price = r.unit_price, last_purchase_currency = $2, last_purchase_date = $3
FROM dbo.materials AS m INNER JOIN ${rowsFrom('$1', invoicePriceObservations, observedColumns)} AS r ON r.material_id = m.id
WHERE m.last_purchase_price IS NULL OR m.last_purchase_price <> r.unit_price
  OR m.last_purchase_currency <> $2 OR m.last_purchase_date <> $3`;

const CUSTOMER = `MERGE INTO dbo.material_customer_prices WITH (HOLDLOCK) AS p
USING ${rowsFrom('$1', materialCustomerPrices, observedColumns, ['unit_name'])} AS r
ON p.material_id = r.material_id AND p.party_account_id = $2 AND p.unit_name = r.unit_name
WHEN MATCHED THEN UPDATE SET unit_price = r.unit_price, currency_name = $3, source_invoice_id = $4, source_date = $5,
  updated_at = SYSUTCDATETIME()
WHEN NOT MATCHED THEN INSERT (material_id, party_account_id, unit_name, unit_price, currency_name, source_invoice_id, source_date)
VALUES (r.material_id, $2, r.unit_name, r.unit_price, $3, $4, $5);`;

/** What was seen stays, whatever becomes of the document. The document that was saved last decides, whatever its day. */
export async function appendInvoicePriceObservations(
  client: SqlServerClient,
  document: ObservedDocument,
): Promise<void> {
  const type = getObservationType(document);
  if (!type || !document.lines.length) return;
  const { invoiceType, invoiceId, partyAccountId, currencyName, exchangeRate, invoiceDate } = document;
  const seen = document.lines.map((line) => ({
    material_id: line.materialId,
    unit_name: line.unitName,
    unit_price: line.price,
  }));
  await client.query(LOG, [
    jsonRows(seen, observedColumns),
    type,
    invoiceType,
    invoiceId,
    partyAccountId,
    currencyName,
    exchangeRate,
    invoiceDate,
    document.calculation.policy.snapshot.id,
  ]);
  const known = seen.filter((row) => row.material_id);
  if (type === 'last_purchase_price') {
    const prices = lastOf(known, (row) => String(row.material_id));
    await client.query(LAST_PURCHASE, [jsonRows(prices, observedColumns), currencyName, invoiceDate]);
  } else if (partyAccountId) {
    const prices = lastOf(known, (row) => `${row.material_id}:${normalizeKey(row.unit_name)}`);
    const values = [partyAccountId, currencyName, invoiceId, invoiceDate];
    await client.query(CUSTOMER, [jsonRows(prices, observedColumns), ...values]);
  }
}

// ── what they suggest ────────────────────────────────────────────────────────────────────────────────────────

/** The price that the card of the material remembers is for the unit of the line that it was seen on. */
const SEEN = `SELECT TOP (1) p.unit_price AS price, p.currency_name
FROM dbo.material_customer_prices AS p INNER JOIN dbo.account_cards AS a ON a.id = p.party_account_id
WHERE $4 = N'sales' AND p.material_id = $1 AND LOWER(LTRIM(RTRIM(a.account_name))) = $2
  AND ($3 = N'' OR LOWER(LTRIM(RTRIM(p.unit_name))) = $3)
ORDER BY p.source_date DESC, p.updated_at DESC;
SELECT m.last_purchase_price AS price, m.last_purchase_currency AS currency_name, m.unit_name, m.unit2_name, m.unit2_factor,
  m.unit3_name, m.unit3_factor, (
    SELECT TOP (1) COALESCE(o.unit_name, N'') FROM dbo.invoice_price_observations AS o
    WHERE o.observation_type = N'last_purchase_price' AND o.material_id = m.id AND o.unit_price = m.last_purchase_price
    ORDER BY o.id DESC
  ) AS seen_unit
FROM dbo.materials AS m WHERE m.id = $1 AND m.last_purchase_price IS NOT NULL;`;

/** Null where nobody knows how much of the one unit is in the other. */
function toUnit({ price, seen_unit: seen, ...material }: SqlRow, unitName: string): number | null {
  const hasOneUnit = !cleanText(material.unit2_name) && !cleanText(material.unit3_name);
  const asked = normalizeKeyText(unitName);
  if (!asked || hasOneUnit || asked === normalizeKeyText(seen)) return cleanNumber(price);
  const factors = readUnitFactors(material);
  const [from, to] = [factors.get(normalizeKeyText(seen)), factors.get(asked)];
  return from && to ? (cleanNumber(price) / from) * to : null;
}

/** At the rates of the day; null where one is missing. */
async function toCurrency(
  client: SqlServerClient,
  { price, currencyName }: SuggestedPrice,
  asked: string,
  day: string,
): Promise<SuggestedPrice | null> {
  if (!asked || !currencyName || isSameCurrency(asked, currencyName)) return { price, currencyName };
  const [known, wanted] = [
    { currencyName, date: day },
    { currencyName: asked, date: day },
  ];
  const rates = await readDayRates(client, [known, wanted]);
  const [from, to] = [rates.find(known), rates.find(wanted)];
  return from && to ? { price: (price * from.rateToBase) / to.rateToBase, currencyName: asked } : null;
}

/** For one of the unit, in the currency of the invoice on its day; as it was seen where the request names none. */
export async function getInvoiceSuggestedPrice(
  request: SuggestedPriceRequest,
): Promise<SuggestedPrice | null> {
  const materialId = wholeNumber(request.materialId);
  if (!getActiveDatabaseName() || materialId <= 0) return null;
  return withCompanyClient(requireActiveDatabaseName(), async (client) => {
    const unit = normalizeKey(request.unitName);
    const { recordsets } = await client.query(SEEN, [
      materialId,
      normalizeKey(request.partyName),
      unit,
      cleanText(request.documentType),
    ]);
    const [[ofCustomer] = [], [ofPurchase] = []] = recordsets;
    const price = ofCustomer ? cleanNumber(ofCustomer.price) : ofPurchase ? toUnit(ofPurchase, unit) : null;
    if (price === null) return null;
    const currencyName = cleanText((ofCustomer ?? ofPurchase)?.currency_name);
    const day = toIsoDate(request.invoiceDate) || todayIsoDate();
    const found = await toCurrency(client, { price, currencyName }, cleanText(request.currencyName), day);
    return found && { ...found, price: round(found.price, UNIT_PRICE_DECIMALS) };
  });
}
