/** Production models say how products are made. They move no stock and post nothing. */
import type {
  DeletedManufacturingBom,
  ManufacturingBom,
  ManufacturingBomForm,
  ManufacturingBomOutputForm,
  SavedManufacturingBom,
} from '../../contract/manufacturing-records.ts';
import { withCompanyTransaction } from '../../data/clients.ts';
import { stampColumn, stampIn } from '../../data/saving/record-stamps.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { isDuplicateKeyError } from '../../data/server/failures.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { findNamedMaterials, type MaterialLineReference } from '../../masters/resolve-references.ts';
import { jsonRows, rowsFrom } from '../../schema/engine/json-rows.ts';
import {
  manufacturingBomExtraCosts,
  manufacturingBomLines,
  manufacturingBomOutputs,
  manufacturingBoms,
} from '../../schema/manufacturing.ts';
import { formatDatabaseDate, getDocumentDateValue } from '../../shared/dates.ts';
import { idOrNull, storedNumber, wholeNumber } from '../../shared/numbers.ts';
import { shareCosts, WRONG_SHARES } from '../../shared/stock/cost-shares.ts';
import { toBaseUnits } from '../../shared/stock/units.ts';
import { cleanText } from '../../shared/values.ts';
import { groupRows, insertOwned } from '../owned-rows.ts';
import { amountOf, textOrNull } from './typed-values.ts';

// ── reading ──────────────────────────────────────────────────────────────────────────────────────────────────

const readRowsOfModels = async (client: SqlServerClient, table: string) => {
  // The join keeps to rows whose model exists. Line numbers give back the order of the window, and
  // the id settles ties. The table name becomes part of the SQL text, so it has to come from the
  // schema, as it does in each call here.
  const { rows } = await client.query(
    `SELECT r.* FROM ${table} AS r INNER JOIN manufacturing_boms AS b ON b.id = r.bom_id
     ORDER BY r.bom_id, r.line_no, r.id`,
  );
  return groupRows(rows, 'bom_id');
};

/**
 * Serves products and raw materials alike. Name and unit come from the model's own row, not from
 * the material it points to.
 */
const toMaterial = (row: SqlRow) => ({
  id: Number(row.id),
  lineNo: Number(row.line_no),
  materialId: idOrNull(row.material_id),
  itemName: cleanText(row.item_name),
  unitName: cleanText(row.unit_name),
});

/** In the order in which they were created. */
export async function listManufacturingBoms(client: SqlServerClient): Promise<ManufacturingBom[]> {
  const { rows } = await client.query(`SELECT *, ${stampColumn()} FROM manufacturing_boms ORDER BY id`);
  // Without models the three reads below are spared.
  if (!rows.length) return [];
  // Each kind of row is read once for all models and then shared out by id, so the number of
  // queries stays at four however many models there are.
  const outputs = await readRowsOfModels(client, manufacturingBomOutputs.name);
  const lines = await readRowsOfModels(client, manufacturingBomLines.name);
  const extraCosts = await readRowsOfModels(client, manufacturingBomExtraCosts.name);
  return rows.map((row) => {
    // The groups are looked up by text keys. A model without rows of a kind has no group and gets
    // an empty list.
    const id = String(row.id);
    return {
      id: Number(row.id),
      bomNumber: cleanText(row.bom_number),
      bomName: cleanText(row.bom_name),
      version: storedNumber(row.version),
      outputMaterialId: idOrNull(row.output_material_id),
      outputItemName: cleanText(row.output_item_name),
      outputUnitName: cleanText(row.output_unit_name),
      outputQuantity: storedNumber(row.output_quantity),
      effectiveFrom: formatDatabaseDate(row.effective_from),
      status: cleanText(row.status),
      notes: cleanText(row.notes) || null,
      ...stampIn(row),
      outputs: (outputs.get(id) ?? []).map((output) => ({
        ...toMaterial(output),
        quantity: storedNumber(output.output_quantity),
        allocationPercent: storedNumber(output.allocation_percent),
      })),
      lines: (lines.get(id) ?? []).map((line) => ({
        ...toMaterial(line),
        plannedQuantity: storedNumber(line.planned_quantity),
        wastePercent: storedNumber(line.waste_percent),
      })),
      extraCosts: (extraCosts.get(id) ?? []).map((cost) => ({
        id: Number(cost.id),
        lineNo: Number(cost.line_no),
        accountId: idOrNull(cost.account_id),
        account: cleanText(cost.account_label),
        description: cleanText(cost.description),
        amount: storedNumber(cost.amount),
      })),
    };
  });
}

// ── saving ───────────────────────────────────────────────────────────────────────────────────────────────────

const headerOutput = (form: ManufacturingBomForm): ManufacturingBomOutputForm => ({
  materialId: form.outputMaterialId,
  itemName: form.outputItemName,
  unitName: form.outputUnitName,
  quantity: form.outputQuantity,
});

/** Rows keep the places that they had in the window; those without a known material or a quantity are left out. */
async function prepareModel(client: SqlServerClient, form: ManufacturingBomForm) {
  // An empty list counts like a missing one: the single product in the form's header fields is
  // taken instead. It carries no share, so it bears the whole cost.
  const asked = form.outputs?.length ? form.outputs : [headerOutput(form)];
  const lines = Array.isArray(form.lines) ? form.lines : [];
  // Products and raw materials are looked up in one go; find then answers from that result without
  // another query.
  const find = await findNamedMaterials(client, [...asked, ...lines]);
  // Answers a list of one row or none, which flatMap joins up. The number comes from the place in
  // the form, so with an unknown second line the others stay 1 and 3.
  const withMaterial = (row: MaterialLineReference, index: number) => {
    const material = find(row);
    if (!material) return [];
    // The material's own name is stored, not what was typed: a model entered by code comes back
    // with the name.
    const itemName = cleanText(material.material_name);
    const unitName = textOrNull(row.unitName);
    return [
      { line_no: index + 1, material_id: Number(material.id), item_name: itemName, unit_name: unitName },
    ];
  };
  const outputs = asked.flatMap((row, index) => {
    // A product may bring its quantity under either name; the second is used only where the first
    // is null or undefined.
    const quantity = amountOf(row.quantity ?? row.outputQuantity);
    const share = amountOf(row.allocationPercent);
    return withMaterial(row, index)
      .filter(() => quantity > 0)
      .map((output) => ({ ...output, output_quantity: quantity, allocation_percent: share }));
  });
  // Same treatment as the products, with waste in place of the cost share.
  const inputs = lines.flatMap((row, index) => {
    const quantity = amountOf(row.plannedQuantity);
    return withMaterial(row, index)
      .filter(() => quantity > 0)
      .map((line) => ({ ...line, planned_quantity: quantity, waste_percent: amountOf(row.wastePercent) }));
  });
  // Numbers are given before the filter, so a dropped cost leaves a gap, as with materials. An
  // account id alone is not enough: the label and an amount above zero are both needed.
  const extraCosts = (Array.isArray(form.extraCosts) ? form.extraCosts : [])
    .map((cost, index) => ({
      line_no: index + 1,
      account_id: idOrNull(cost.accountId),
      account_label: cleanText(cost.account),
      description: textOrNull(cost.description),
      amount: amountOf(cost.amount),
    }))
    .filter((cost) => cost.account_label && cost.amount > 0);

  // Quantities are compared in base units, otherwise a carton of 12 and 4 pieces would count as 1
  // to 4 and not 12 to 4, which gives 75 and 25. The material is found again by its id, as the
  // prepared rows no longer hold what was typed.
  const shares = shareCosts(
    outputs.map((row) => ({
      quantity: toBaseUnits(row.output_quantity, row.unit_name, find({ materialId: row.material_id })),
      share: row.allocation_percent,
    })),
  );
  // Refuses typed shares that do not make up the whole. An empty product list gets past this point
  // and is refused further down with a message of its own.
  if (!shares) throw new Error(WRONG_SHARES);
  // Shares come back in the order of the products and are matched by position, so the list must
  // not be filtered or sorted in between.
  const shared = outputs.map((output, index) => ({ ...output, allocation_percent: shares[index]! }));
  // The first product that is left also fills the output fields of the header, whichever way the
  // form named it.
  const [primary] = shared;
  const bomNumber = cleanText(form.bomNumber);
  const bomName = cleanText(form.bomName);
  if (!bomNumber || !bomName || !primary) throw new Error('رقم النموذج واسمه والمادة الناتجة مطلوبة');
  if (!inputs.length) throw new Error('أضف مادة أولية واحدة على الأقل إلى نموذج التصنيع');
  // A missing version, zero or a negative one becomes 1.
  const version = wholeNumber(form.version);
  // The keys are column names; writeModel builds its SQL from them, so a field added here is
  // written without further change.
  const header = {
    bom_number: bomNumber,
    bom_name: bomName,
    version: version > 0 ? version : 1,
    output_material_id: primary.material_id,
    output_item_name: primary.item_name,
    output_unit_name: primary.unit_name,
    output_quantity: primary.output_quantity,
    effective_from: getDocumentDateValue(form.effectiveFrom),
    status: cleanText(form.status) || 'active',
    notes: textOrNull(form.notes),
  };
  return { header, outputs: shared, lines: inputs, extraCosts };
}

type PreparedModel = Awaited<ReturnType<typeof prepareModel>>;

/** Answers the id, or nothing where the model to be changed is gone. */
async function writeModel(
  client: SqlServerClient,
  id: number | null,
  { header, outputs, lines, extraCosts }: PreparedModel,
): Promise<number | undefined> {
  // Names both the columns to write and the fields of the JSON that they are read from, which
  // keeps the two in step.
  const names = Object.keys(header);
  const source = `${rowsFrom('$1', manufacturingBoms, names)} AS r`;
  // The order fixes the parameters: the header is $1, products $2, raw materials $3, extra costs
  // $4, and the id, where there is one, $5.
  const owned = [
    { table: manufacturingBomOutputs, rows: outputs },
    { table: manufacturingBomLines, rows: lines },
    { table: manufacturingBomExtraCosts, rows: extraCosts },
  ];
  const writeHeader = id
    ? `UPDATE b SET ${names.map((name) => `${name} = r.${name}`).join(', ')}, updated_at = SYSUTCDATETIME()
OUTPUT INSERTED.id INTO @written (id) FROM dbo.manufacturing_boms AS b CROSS JOIN ${source} WHERE b.id = $5;
${owned.map(({ table }) => `DELETE FROM dbo.${table.name} WHERE bom_id = $5;`).join('\n')}`
    : `INSERT INTO dbo.manufacturing_boms (${names.join(', ')}) OUTPUT INSERTED.id INTO @written (id)
SELECT ${names.join(', ')} FROM ${source};`;
  // All statements go in one batch, because a table variable lives no longer than that. An empty
  // list is sent with no columns, as there is no first row to name them. The id is passed only for
  // a change, since the insert has no $5.
  const { rows } = await client.query(
    `DECLARE @written TABLE (id BIGINT);
${writeHeader}
${owned.map(({ table, rows }, index) => insertOwned(`$${index + 2}`, table, 'bom_id', rows)).join('\n')}
SELECT id FROM @written;`,
    [
      jsonRows([header], names),
      ...owned.map(({ rows }) => jsonRows(rows, Object.keys(rows[0] ?? {}))),
      ...(id ? [id] : []),
    ],
  );
  // No row means that the update found no model, and the answer is then undefined.
  return rows[0] && Number(rows[0].id);
}

/**
 * Preparing and writing share one transaction, and each refusal is thrown inside it. The counts
 * answered are of the rows that were kept, not of those in the form: three lines of which one is
 * unknown count as 2.
 */
export async function saveManufacturingBom(form: ManufacturingBomForm): Promise<SavedManufacturingBom> {
  return withCompanyTransaction(requireActiveDatabaseName(), async (client) => {
    const model = await prepareModel(client, form);
    const { bom_number: bomNumber, version } = model.header;
    // Only a duplicate key is put into words for the user, with the number and version that clash;
    // other failures go on unchanged. The first error stays attached as the cause.
    const id = await writeModel(client, idOrNull(form.id), model).catch((error: unknown) => {
      if (!isDuplicateKeyError(error)) throw error;
      throw new Error(`رقم النموذج ${bomNumber} مستخدم بالفعل في الإصدار ${version}`, { cause: error });
    });
    // Thrown inside the transaction, so that it ends as a failure and not as a save of nothing.
    if (!id) throw new Error('The manufacturing model was deleted or changed by another user');
    return {
      id,
      bomNumber,
      outputCount: model.outputs.length,
      lineCount: model.lines.length,
      extraCostCount: model.extraCosts.length,
    };
  });
}

// ── deleting ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Operations that followed the model keep their figures. */
export async function deleteManufacturingBom(bomId: string | number): Promise<DeletedManufacturingBom> {
  const id = idOrNull(bomId);
  // What is no id is refused before a transaction is opened.
  if (!id) throw new Error('نموذج التصنيع غير صالح');
  return withCompanyTransaction(requireActiveDatabaseName(), async (client) => {
    // Looked up first so that the user learns why the model must stay. One order is enough to
    // refuse, whatever its status.
    const orders = await client.query('SELECT TOP (1) id FROM manufacturing_orders WHERE bom_id = $1', [id]);
    if (orders.rows.length) throw new Error('لا يمكن حذف نموذج تصنيع مستخدم في أوامر الإنتاج');
    // Answers the number and name of the deleted row, which could not be read afterwards.
    const { rows } = await client.query(
      'DELETE FROM manufacturing_boms WHERE id = $1 RETURNING id, bom_number, bom_name',
      [id],
    );
    // No row answered means that nothing was deleted, as when the same model is deleted twice.
    if (!rows[0]) throw new Error('نموذج التصنيع غير موجود');
    return { id, bomNumber: cleanText(rows[0].bom_number), bomName: cleanText(rows[0].bom_name) };
  });
}
