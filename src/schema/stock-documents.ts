/** Transfers between warehouses, and the stock with which the books begin. */
import { date, identity, int, now, numeric, references, table, text, timestamp } from './engine/form.ts';
import { materials, unlinkedLinesIndex, warehouses } from './inventory-masters.ts';
import { fillStockQuantity, patternHeader, patternLine } from './invoices.ts';
import {
  isEarliest,
  linkMaterials,
  linkWarehouses,
  nameBaseCurrency,
  reciprocalRates,
} from './older-rows.ts';

export const transferOperations = table(
  'transfer_operations',
  {
    id: identity(),
    operation_number: text().required().unique(),
    from_warehouse_name: text().required(),
    from_warehouse_id: references(warehouses),
    to_warehouse_name: text().required(),
    to_warehouse_id: references(warehouses),
    operation_date: date().required(),
    currency_name: text().default('USD'),
    equivalent_rate: numeric(24, 10).default(1),
    exchange_rate: numeric(24, 10).default(1),
    notes: text(),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
  },
  {
    indexes: { transfer_operations_report_date_idx: ['operation_date', 'id'] },
    fill: [
      nameBaseCurrency('transfer_operations', `exchange_rate = 1 AND ${isEarliest}`),
      reciprocalRates('transfer_operations'),
      ...linkWarehouses('transfer_operations', 'from_'),
      ...linkWarehouses('transfer_operations', 'to_'),
    ],
  },
);

export const transferOperationLines = table(
  'transfer_operation_lines',
  {
    id: identity(),
    operation_id: references(transferOperations).onDelete('CASCADE').required(),
    line_no: int().required(),
    item_name: text(),
    material_id: references(materials),
    unit_name: text(),
    quantity: numeric(24, 6).default(0),
  },
  {
    indexes: {
      transfer_operation_lines_operation_order_idx: ['operation_id', 'line_no', 'id'],
      transfer_operation_lines_report_material_idx: ['material_id', 'operation_id'],
      ...unlinkedLinesIndex('transfer_operation_lines'),
    },
    fill: linkMaterials('transfer_operation_lines'),
  },
);

export const beginningInventoryEntries = table(
  'beginning_inventory_entries',
  {
    id: identity(),
    entry_number: text().required().unique(),
    warehouse_name: text().required(),
    warehouse_id: references(warehouses),
    entry_date: date().required(),
    currency_name: text().default('USD'),
    exchange_rate: numeric(24, 10).default(1),
    notes: text(),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
    ...patternHeader('beginning_inventory_entries'),
  },
  {
    checks: { ck_beginning_inventory_entries_rate: 'exchange_rate > 0' },
    indexes: { beginning_inventory_entries_report_date_idx: ['entry_date', 'id'] },
    clean: ['UPDATE dbo.beginning_inventory_entries SET exchange_rate = 1 WHERE exchange_rate <= 0;'],
    fill: [
      nameBaseCurrency('beginning_inventory_entries', `exchange_rate = 1 AND ${isEarliest}`),
      ...linkWarehouses('beginning_inventory_entries'),
    ],
  },
);

export const beginningInventoryLines = table(
  'beginning_inventory_lines',
  {
    id: identity(),
    entry_id: references(beginningInventoryEntries).onDelete('CASCADE').required(),
    line_no: int().required(),
    item_name: text(),
    material_id: references(materials),
    unit_name: text(),
    quantity: numeric(24, 6).default(0),
    cost: numeric(24, 10).default(0),
    line_total: numeric(18, 4).default(0),
    ...patternLine('beginning_inventory_lines'),
  },
  {
    indexes: {
      beginning_inventory_lines_entry_order_idx: ['entry_id', 'line_no', 'id'],
      beginning_inventory_lines_report_material_idx: ['material_id', 'entry_id'],
      ...unlinkedLinesIndex('beginning_inventory_lines'),
    },
    fill: [fillStockQuantity('beginning_inventory_lines'), ...linkMaterials('beginning_inventory_lines')],
  },
);
