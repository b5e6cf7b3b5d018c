/** Production models, production orders, and the operations that turn raw materials into products. */
import { accountCards } from './accounts.ts';
import { date, identity, int, now, numeric, references, table, text, timestamp } from './engine/form.ts';
import { materials, unlinkedLinesIndex, warehouses } from './inventory-masters.ts';
import { baseCurrency, linkAccounts, linkMaterials, linkWarehouses } from './older-rows.ts';

/**
 * Products without a share of the cost get it by quantity, or equal shares where no quantity says more. Those in several units
 * stay without: costing then shares by what they hold.
 */
const shareCosts = (products: string, owner: string, quantity: string, which = ''): string =>
  `UPDATE p SET allocation_percent = CASE
  WHEN t.products = 1 THEN 100
  WHEN t.quantity > 0 THEN 100 * p.${quantity} / t.quantity
  ELSE 100.0 / t.products
END
FROM dbo.${products} AS p INNER JOIN (
  SELECT ${owner}, COUNT(*) AS products, SUM(${quantity}) AS quantity,
    MIN(COALESCE(unit_name, N'')) AS first_unit, MAX(COALESCE(unit_name, N'')) AS last_unit FROM dbo.${products}${which && ` WHERE ${which}`}
  GROUP BY ${owner}
) AS t ON t.${owner} = p.${owner}
WHERE p.allocation_percent IS NULL AND t.first_unit = t.last_unit${which && ` AND p.${which}`};`;

export const manufacturingBoms = table(
  'manufacturing_boms',
  {
    id: identity(),
    bom_number: text().required(),
    bom_name: text().required(),
    version: int().default(1),
    /** The first product; all of them stand in the table of products. */
    output_material_id: references(materials),
    output_item_name: text().required(),
    output_unit_name: text(),
    output_quantity: numeric(18, 4).default(1),
    effective_from: date().default(now),
    status: text().default('active'),
    notes: text(),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
  },
  {
    unique: { uq_manufacturing_boms_version: ['bom_number', 'version'] },
    fill: [
      `INSERT INTO dbo.manufacturing_bom_outputs (bom_id, line_no, material_id, item_name, unit_name, output_quantity)
SELECT b.id, 1, b.output_material_id, b.output_item_name, b.output_unit_name, b.output_quantity
FROM dbo.manufacturing_boms AS b
WHERE b.output_material_id IS NOT NULL
  AND NOT EXISTS (SELECT 1 FROM dbo.manufacturing_bom_outputs AS o WHERE o.bom_id = b.id);`,
      shareCosts('manufacturing_bom_outputs', 'bom_id', 'output_quantity'),
    ],
  },
);

const bomLine = {
  id: identity(),
  bom_id: references(manufacturingBoms).onDelete('CASCADE').required(),
  line_no: int().required(),
};

export const manufacturingBomOutputs = table(
  'manufacturing_bom_outputs',
  {
    ...bomLine,
    material_id: references(materials),
    item_name: text().required(),
    unit_name: text(),
    output_quantity: numeric(18, 4).default(0),
    allocation_percent: numeric(9, 4),
  },
  { unique: { uq_manufacturing_bom_outputs_line: ['bom_id', 'line_no'] } },
);

export const manufacturingBomLines = table(
  'manufacturing_bom_lines',
  {
    ...bomLine,
    material_id: references(materials),
    item_name: text().required(),
    unit_name: text(),
    planned_quantity: numeric(18, 4).default(0),
    waste_percent: numeric(9, 4).default(0),
  },
  { unique: { uq_manufacturing_bom_lines_line: ['bom_id', 'line_no'] } },
);

export const manufacturingBomExtraCosts = table(
  'manufacturing_bom_extra_costs',
  {
    ...bomLine,
    account_id: references(accountCards),
    account_label: text().required(),
    description: text(),
    amount: numeric(18, 4).default(0),
  },
  { unique: { uq_manufacturing_bom_extra_costs_line: ['bom_id', 'line_no'] } },
);

export const manufacturingOrders = table('manufacturing_orders', {
  id: identity(),
  order_number: text().required().unique(),
  bom_id: references(manufacturingBoms),
  warehouse_id: references(warehouses),
  warehouse_name: text(),
  planned_quantity: numeric(18, 4).default(0),
  actual_quantity: numeric(18, 4).default(0),
  scrap_quantity: numeric(18, 4).default(0),
  planned_cost: numeric(18, 4).default(0),
  actual_cost: numeric(18, 4).default(0),
  status: text().default('planned'),
  planned_start_date: date(),
  completed_date: date(),
  notes: text(),
  created_at: timestamp().default(now),
  updated_at: timestamp().default(now),
});

/** For operations from when one warehouse was both. */
export const splitWarehouse = `UPDATE dbo.manufacturing_operations SET
  input_warehouse_id = COALESCE(input_warehouse_id, warehouse_id),
  input_warehouse_name = COALESCE(NULLIF(input_warehouse_name, N''), warehouse_name),
  output_warehouse_id = COALESCE(output_warehouse_id, warehouse_id),
  output_warehouse_name = COALESCE(NULLIF(output_warehouse_name, N''), warehouse_name)
WHERE input_warehouse_id IS NULL OR input_warehouse_name = N'' OR output_warehouse_id IS NULL OR output_warehouse_name = N'';`;

/** Warehouses as the stock sees them: materials leave the output warehouse, products enter the input warehouse. */
export const manufacturingOperations = table(
  'manufacturing_operations',
  {
    id: identity(),
    operation_number: text().required().unique(),
    operation_date: date().required(),
    /** From when there was one warehouse for both; always the output warehouse. */
    warehouse_id: references(warehouses),
    warehouse_name: text().default('معمل'),
    input_warehouse_id: references(warehouses),
    input_warehouse_name: text().default('', 'df_manufacturing_input_warehouse_name'),
    output_warehouse_id: references(warehouses),
    output_warehouse_name: text().default('', 'df_manufacturing_output_warehouse_name'),
    input_pattern_id: text().default(''),
    output_pattern_id: text().default(''),
    notes: text(),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
    bom_id: references(manufacturingBoms).onDelete('SET NULL'),
    production_order_id: references(manufacturingOrders).onDelete('SET NULL'),
    planned_input_quantity: numeric(18, 4).default(0),
    planned_output_quantity: numeric(18, 4).default(0),
    scrap_quantity: numeric(18, 4).default(0),
    planned_cost: numeric(18, 4).default(0),
    actual_cost: numeric(18, 4).default(0),
    variance_cost: numeric(18, 4).default(0),
    yield_percent: numeric(18, 6).default(0),
    posting_status: text().default('posted'),
  },
  {
    indexes: {
      manufacturing_operations_report_date_idx: ['operation_date', 'id'],
      manufacturing_operations_order_idx: ['production_order_id'],
    },
    fill: [...linkWarehouses('manufacturing_operations'), splitWarehouse],
  },
);

/** `line_type`: "input" for consumed materials, "output" for products. */
export const manufacturingOperationMaterials = table(
  'manufacturing_operation_materials',
  {
    id: identity(),
    operation_id: references(manufacturingOperations).onDelete('CASCADE').required(),
    line_type: text().required(),
    line_no: int().required(),
    item_name: text(),
    material_id: references(materials),
    unit_name: text(),
    quantity: numeric(24, 6).default(0),
    allocation_percent: numeric(9, 4),
    cost: numeric(24, 10).default(0),
    line_total: numeric(18, 4).default(0),
  },
  {
    indexes: {
      manufacturing_operation_materials_operation_order_idx: ['operation_id', 'line_no', 'id'],
      manufacturing_operation_materials_report_material_idx: ['material_id', 'operation_id', 'line_type'],
      ...unlinkedLinesIndex('manufacturing_operation_materials'),
    },
    fill: [
      shareCosts('manufacturing_operation_materials', 'operation_id', 'quantity', `line_type = N'output'`),
      ...linkMaterials('manufacturing_operation_materials'),
    ],
  },
);

export const manufacturingOperationExtraCosts = table(
  'manufacturing_operation_extra_costs',
  {
    id: identity(),
    operation_id: references(manufacturingOperations).onDelete('CASCADE').required(),
    line_no: int().required(),
    description: text(),
    account_label: text(),
    account_id: references(accountCards),
    amount: numeric(18, 4).default(0),
    currency_name: text().default('USD'),
    equivalent_rate: numeric(24, 10).default(1),
    exchange_rate: numeric(24, 10).default(1),
    amount_foreign: numeric(18, 4).default(0),
    amount_base: numeric(18, 4).default(0),
  },
  {
    indexes: {
      manufacturing_operation_extra_costs_operation_order_idx: ['operation_id', 'line_no', 'id'],
    },
    fill: [
      // Without either amount the row is from when all costs were in the base currency.
      `UPDATE dbo.manufacturing_operation_extra_costs SET currency_name = ${baseCurrency}
WHERE amount_foreign = 0 AND amount_base = 0 AND amount <> 0;`,
      `UPDATE dbo.manufacturing_operation_extra_costs SET
  amount_foreign = CASE WHEN amount_foreign = 0 THEN amount ELSE amount_foreign END,
  amount_base = CASE WHEN amount_base = 0 THEN amount ELSE amount_base END
WHERE amount <> 0 AND (amount_foreign = 0 OR amount_base = 0);`,
      ...linkAccounts('manufacturing_operation_extra_costs', 'account_id', 'account_label'),
    ],
  },
);
