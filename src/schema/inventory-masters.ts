/** Warehouses, materials and their groups: what every stock document names. */
import { bit, identity, now, table, text, timestamp } from './engine/form.ts';

export const warehouses = table(
  'warehouses',
  {
    id: identity(),
    warehouse_number: text().required().unique(),
    warehouse_name: text().required(),
    keeper_name: text(),
    phone: text(),
    address: text(),
    notes: text(),
    is_active: bit().default(true),
    created_at: timestamp().default(now),
    updated_at: timestamp().default(now),
  },
  {
    indexes: {
      warehouses_unique_name_key: { columns: ['warehouse_name'], unique: true, ifRowsAllow: true },
    },
  },
);

/** Materials name their group, not its id; the factors of units are texts as typed. */
export const materials = table('materials', {
  id: identity(),
  material_number: text().required().unique(),
  material_name: text().required(),
  group_name: text(),
  unit_name: text(),
  unit2_name: text(),
  unit2_factor: text(),
  unit3_name: text(),
  unit3_factor: text(),
  default_unit: text().default('1'),
  created_at: timestamp().default(now),
  updated_at: timestamp().default(now),
});

/** Lines of older files may name their material without its id. An index of only these finds them by the name. */
export const unlinkedLinesIndex = (lines: string) => ({
  [`${lines}_unlinked_idx`]: { columns: ['item_name' as const], where: 'material_id IS NULL' },
});

export const materialGroups = table('material_groups', {
  id: identity(),
  group_number: text().required().unique(),
  group_name: text().required(),
  parent_group_name: text(),
  created_at: timestamp().default(now),
  updated_at: timestamp().default(now),
});
