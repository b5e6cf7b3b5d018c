/** A return names the invoice that it takes goods back from, and each of its lines one line of that invoice. */
import type { ReturnedOfLine } from '../../contract/document-lists.ts';
import type { InvoiceLineForm } from '../../contract/invoice-records.ts';
import { recordStockMutationMaterials } from '../../data/saving/stock-safety.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import { toIsoDate } from '../../shared/dates.ts';
import type { LeftOfSource } from '../../shared/documents/invoice-calculation.ts';
import {
  getReturnableQuantity,
  getReturnedShare,
  leftFor,
  NOTHING_RETURNED,
  RETURN_TOLERANCE,
  type LeftOfInvoice,
  type ReturnableAmounts,
} from '../../shared/documents/returned-lines.ts';
import { normalizeKey } from '../../shared/lookup.ts';
import { storedNumber, wholeNumber } from '../../shared/numbers.ts';
import { cleanText, parseStoredJsonObject } from '../../shared/values.ts';
import type { InvoiceKind } from './invoice-kinds.ts';

export interface ReturnHeader {
  sourceInvoiceId: number;
  /** Of a return that is being changed: what it takes back already doesn't count. */
  returnId: number;
  partyAccountId: number | null;
  currencyName: string;
  invoiceDate: string;
}

/** A line of the return with the material that it names. */
export interface ReturnedLine extends InvoiceLineForm {
  quantity: number;
  itemName: string;
  unitName: string;
  materialId: number;
}

const amountsOf = (row: SqlRow): ReturnableAmounts => ({
  quantity: storedNumber(row.quantity),
  giftQuantity: storedNumber(row.stock_quantity) - storedNumber(row.quantity),
  discountValue: storedNumber(row.discount_amount),
  additionValue: storedNumber(row.addition_amount),
});

const add = (left: ReturnableAmounts, right: ReturnableAmounts): ReturnableAmounts => ({
  quantity: left.quantity + right.quantity,
  giftQuantity: left.giftQuantity + right.giftQuantity,
  discountValue: left.discountValue + right.discountValue,
  additionValue: left.additionValue + right.additionValue,
});

/** Price, discounts and gifts of the lines come from the invoice, whatever the window sent. */
export async function resolveReturnSourceRows<Line extends ReturnedLine>(
  client: SqlServerClient,
  kind: InvoiceKind & { source: InvoiceKind },
  header: ReturnHeader,
  lines: readonly Line[],
): Promise<{ rows: Line[]; left: LeftOfSource | undefined }> {
  const { sourceLines, returned, left } = await readSource(client, kind, header);
  const matched = lines.map((line) => {
    const source = findSourceLine(sourceLines, line);
    if (!source) {
      throw new Error(`المادة ${line.itemName} ليست مرتبطة بسطر واضح في الفاتورة الأصلية`);
    }
    const id = Number(source.id);
    const whole = amountsOf(source);
    const before = returned.get(id) ?? NOTHING_RETURNED;
    const left = getReturnableQuantity(whole, before);
    if (line.quantity - left > RETURN_TOLERANCE) {
      throw new Error(
        `كمية المرتجع للمادة ${line.itemName} تتجاوز الكمية المتبقية في الفاتورة الأصلية (${left})`,
      );
    }
    const share = getReturnedShare(whole, line.quantity, before);
    returned.set(id, add(before, share));
    const { discountPercent = '', additionPercent = '' } = parseStoredJsonObject(source.line_details);
    const itemName = cleanText(source.item_name) || line.itemName;
    const unitName = cleanText(source.unit_name);
    return {
      ...line,
      ...share,
      gift: share.giftQuantity,
      discountPercent,
      additionPercent,
      item: itemName,
      itemName,
      unit: unitName,
      unitName,
      materialId: wholeNumber(source.material_id) || line.materialId,
      price: storedNumber(source.price),
      unitCost: storedNumber(source.unit_cost),
      sourceLineId: id,
    };
  });
  // A line may have named another material than the one that comes back.
  recordStockMutationMaterials(matched);
  return { rows: matched, left: leftFor(matched, left) };
}

function findSourceLine(sourceLines: readonly SqlRow[], line: ReturnedLine): SqlRow | undefined {
  const id = wholeNumber(line.sourceLineId);
  const named = sourceLines.find((source) => Number(source.id) === id);
  if (named) return named;
  const alike = sourceLines.filter(
    (source) =>
      wholeNumber(source.material_id) === line.materialId &&
      normalizeKey(source.unit_name) === normalizeKey(line.unitName),
  );
  return alike.length === 1 ? alike[0] : undefined;
}

/** Of the lines of $1, by all returns but $2. */
const sumReturned = ({ source, lines }: InvoiceKind & { source: InvoiceKind }): string =>
  `SELECT r.source_line_id, SUM(r.quantity) AS quantity, SUM(r.stock_quantity) AS stock_quantity,
  SUM(r.discount_amount) AS discount_amount, SUM(r.addition_amount) AS addition_amount
FROM dbo.${lines.name} AS r INNER JOIN dbo.${source.lines.name} AS l ON l.id = r.source_line_id
WHERE l.invoice_id = $1 AND r.invoice_id <> $2 GROUP BY r.source_line_id`;

export async function readReturned(
  client: SqlServerClient,
  kind: InvoiceKind & { source: InvoiceKind },
  sourceInvoiceId: number,
  exceptId: number,
): Promise<{ returned: ReturnedOfLine[]; left: LeftOfInvoice }> {
  const { recordsets } = await client.query(`${sumReturned(kind)};\n${readLeft(kind)}`, [
    sourceInvoiceId,
    exceptId,
  ]);
  const [rows = [], [left = {}] = []] = recordsets;
  return {
    returned: rows.map((row) => ({ sourceLineId: Number(row.source_line_id), ...amountsOf(row) })),
    left: toLeft(left),
  };
}

/** What all returns but $2 have left of the invoice $1. */
const readLeft = ({ source, table, lines }: InvoiceKind & { source: InvoiceKind }): string =>
  `SELECT d.total - COALESCE(SUM(r.total), 0) AS total, d.tax_total - COALESCE(SUM(r.tax_total), 0) AS tax_total,
  COUNT(r.id) AS returns, (SELECT SUM(l.quantity) FROM dbo.${source.lines.name} AS l WHERE l.invoice_id = d.id)
    - COALESCE((SELECT SUM(b.quantity) FROM dbo.${lines.name} AS b INNER JOIN dbo.${source.lines.name} AS l
      ON l.id = b.source_line_id WHERE l.invoice_id = d.id AND b.invoice_id <> $2), 0) AS quantity
FROM dbo.${source.table.name} AS d LEFT JOIN dbo.${table.name} AS r ON r.source_invoice_id = d.id AND r.id <> $2
WHERE d.id = $1 GROUP BY d.id, d.total, d.tax_total`;

const toLeft = (row: SqlRow): LeftOfInvoice => ({
  total: storedNumber(row.total),
  taxTotal: storedNumber(row.tax_total),
  returns: Number(row.returns),
  quantity: storedNumber(row.quantity),
});

async function readSource(
  client: SqlServerClient,
  kind: InvoiceKind & { source: InvoiceKind },
  header: ReturnHeader,
): Promise<{ sourceLines: SqlRow[]; returned: Map<number, ReturnableAmounts>; left: LeftOfInvoice }> {
  if (!header.sourceInvoiceId) throw new Error('اختر الفاتورة الأصلية للمرتجع');
  const { source } = kind;
  const { recordsets } = await client.query(
    `SELECT party_account_id, currency_name, invoice_date FROM dbo.${source.table.name} WHERE id = $1;
SELECT id, item_name, material_id, unit_name, quantity, price, stock_quantity, discount_amount, addition_amount,
  unit_cost, line_details
FROM dbo.${source.lines.name} WHERE invoice_id = $1 ORDER BY line_no, id;
${sumReturned(kind)};
${readLeft(kind)}`,
    [header.sourceInvoiceId, header.returnId],
  );
  const [[invoice] = [], sourceLines = [], returned = [], [left = {}] = []] = recordsets;
  if (!invoice) throw new Error('الفاتورة الأصلية غير موجودة');
  assertBelongsTo(invoice, header);
  return {
    sourceLines,
    returned: new Map(returned.map((row) => [Number(row.source_line_id), amountsOf(row)])),
    left: toLeft(left),
  };
}

function assertBelongsTo(invoice: SqlRow, header: ReturnHeader): void {
  if (wholeNumber(invoice.party_account_id) !== (header.partyAccountId ?? 0)) {
    throw new Error('يجب أن يكون المرتجع لنفس حساب الفاتورة الأصلية');
  }
  if (!isSameCurrency(invoice.currency_name, header.currencyName)) {
    throw new Error('يجب أن يكون المرتجع بعملة الفاتورة الأصلية');
  }
  if (toIsoDate(invoice.invoice_date) > header.invoiceDate) {
    throw new Error('تاريخ المرتجع لا يمكن أن يسبق تاريخ الفاتورة الأصلية');
  }
}
