/** What costing derives from the stock documents: every movement with its value, and the balances after the last. */
import { bigint, date, identity, keyOf, now, numeric, table, text, timestamp } from './engine/form.ts';
import { warehouses } from './inventory-masters.ts';

const precise = () => numeric(24, 10);

/**
 * Materials and warehouses without a card go by their names, such a material also by its unit: two texts of 255 letters.
 * Both keys together stay below the 1,700 bytes that the server takes in an index.
 */
const materialKey = () => text(560).required();
const warehouseKey = () => text(280).required();

export const inventoryCostMovements = table(
  'inventory_cost_movements',
  {
    id: identity(),
    movement_key: text().required().unique(),
    source_type: text().required(),
    source_id: bigint(),
    source_line_id: bigint(),
    source_number: text(),
    posting_date: date().required(),
    /** Sorts movements in the order in which they were replayed. */
    sequence_key: text().required(),
    material_id: bigint(),
    material_key: materialKey(),
    item_name: text(),
    warehouse_id: keyOf(warehouses),
    warehouse_key: warehouseKey(),
    warehouse_name: text(),
    entered_unit_name: text(),
    base_unit_name: text(),
    conversion_factor: precise().default(1),
    entered_quantity: precise().default(0),
    base_quantity: precise().default(0),
    quantity_delta: precise().default(0),
    unit_cost_base: precise().default(0),
    value_delta_base: precise().default(0),
    balance_quantity: precise().default(0),
    balance_value_base: precise().default(0),
    average_cost_base: precise().default(0),
    cost_source: text().required(),
    original_source_line_id: bigint(),
    currency_name: text(),
    exchange_rate: precise().default(1),
    base_currency_name: text().required(),
    rebuilt_at: timestamp().default(now),
  },
  {
    indexes: {
      inventory_cost_movements_date_idx: ['posting_date', 'sequence_key'],
      inventory_cost_movements_source_idx: ['source_type', 'source_id', 'source_line_id'],
      inventory_cost_movements_material_idx: ['material_key', 'warehouse_key', 'posting_date'],
      inventory_cost_movements_material_date_idx: ['material_id', 'posting_date', 'sequence_key'],
      /** Empty in sound books: no document may leave less than nothing. */
      inventory_cost_movements_negative_idx: { columns: ['material_id'], where: 'balance_quantity < 0' },
    },
  },
);

export const inventoryCostBalances = table(
  'inventory_cost_balances',
  {
    warehouse_key: warehouseKey(),
    material_key: materialKey(),
    warehouse_id: keyOf(warehouses),
    warehouse_name: text(),
    material_id: bigint(),
    item_name: text(),
    base_unit_name: text(),
    quantity: precise().default(0),
    inventory_value_base: precise().default(0),
    average_cost_base: precise().default(0),
    base_currency_name: text().required(),
    as_of_date: date(),
    rebuilt_at: timestamp().default(now),
  },
  { primaryKey: { columns: ['warehouse_key', 'material_key'], nonclustered: true } },
);
