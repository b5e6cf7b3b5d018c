/** The prices that invoices leave behind, and what they suggest for the next one. */
import type { SuggestedPrice } from '../../contract/invoices.ts';
import { withCompanyClient } from '../../data/clients.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { getActiveDatabaseName, requireActiveDatabaseName } from '../../data/session.ts';
import { jsonRows, rowsFrom } from '../../schema/engine/json-rows.ts';
import { invoicePriceObservations, materialCustomerPrices } from '../../schema/invoices.ts';
import type { InvoicePatternPolicy } from '../../shared/documents/invoice-calculation.ts';
import type { InvoiceSourceType } from '../../shared/documents/posting-rules.ts';
import { normalizeKey } from '../../shared/lookup.ts';
import { cleanNumber, wholeNumber } from '../../shared/numbers.ts';
import { cleanText } from '../../shared/values.ts';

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

/** In the currency in which it was seen. */
export async function getInvoiceSuggestedPrice(request: {
  materialId?: unknown;
  documentType?: unknown;
  partyName?: unknown;
  unitName?: unknown;
}): Promise<SuggestedPrice | null> {
  const materialId = wholeNumber(request.materialId);
  if (!getActiveDatabaseName() || materialId <= 0) return null;
  return withCompanyClient(requireActiveDatabaseName(), async (client) => {
    const unit = normalizeKey(request.unitName);
    const { recordsets } = await client.query(
      `SELECT TOP (1) p.unit_price AS price, p.currency_name
FROM dbo.material_customer_prices AS p INNER JOIN dbo.account_cards AS a ON a.id = p.party_account_id
WHERE $4 = N'sales' AND p.material_id = $1 AND LOWER(LTRIM(RTRIM(a.account_name))) = $2
  AND ($3 = N'' OR LOWER(LTRIM(RTRIM(p.unit_name))) = $3)
ORDER BY p.source_date DESC, p.updated_at DESC;
SELECT last_purchase_price AS price, last_purchase_currency AS currency_name
FROM dbo.materials WHERE id = $1 AND last_purchase_price IS NOT NULL;`,
      [materialId, normalizeKey(request.partyName), unit, cleanText(request.documentType)],
    );
    const found = recordsets.flat()[0];
    return found ? { price: cleanNumber(found.price), currencyName: cleanText(found.currency_name) } : null;
  });
}
