/** Who names a material group: its materials, and the groups beneath it. */
import type { SqlServerClient } from '../data/server/client.ts';
import { wholeNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';

interface NamedGroup {
  groupId?: number | string | null;
  groupName: string;
}

export async function cascadeMaterialGroupRename(
  client: SqlServerClient,
  group: { groupId: number | string | null; previousGroupName: string; nextGroupName: string },
): Promise<{ materialsUpdated: number; childGroupsUpdated: number }> {
  const id = wholeNumber(group.groupId);
  const [before, after] = [cleanText(group.previousGroupName), cleanText(group.nextGroupName)];
  if (!id || !before || !after || before === after) return { materialsUpdated: 0, childGroupsUpdated: 0 };
  const materials = await client.query(
    'UPDATE materials SET group_name = $2, updated_at = SYSUTCDATETIME() WHERE group_name = $1',
    [before, after],
  );
  const groups = await client.query(
    'UPDATE material_groups SET parent_group_name = $2, updated_at = SYSUTCDATETIME() WHERE parent_group_name = $1 AND id <> $3',
    [before, after, id],
  );
  return { materialsUpdated: materials.rowCount, childGroupsUpdated: groups.rowCount };
}

export async function assertMaterialGroupCanBeDeleted(
  client: SqlServerClient,
  { groupId, groupName }: NamedGroup,
): Promise<void> {
  const id = wholeNumber(groupId);
  const name = cleanText(groupName);
  if (!id || !name) return;
  const materials = await client.query('SELECT TOP (1) 1 AS found FROM materials WHERE group_name = $1', [
    name,
  ]);
  if (materials.rows.length) {
    throw new Error('لا يمكن حذف المجموعة لأنها مستخدمة بواسطة مادة. انقل المواد إلى مجموعة أخرى أولاً.');
  }
  const groups = await client.query(
    'SELECT TOP (1) 1 AS found FROM material_groups WHERE parent_group_name = $1 AND id <> $2',
    [name, id],
  );
  if (groups.rows.length) {
    throw new Error('لا يمكن حذف المجموعة لأنها تحتوي على مجموعات فرعية. انقلها أولاً.');
  }
}

export async function assertMaterialGroupNameAvailable(
  client: SqlServerClient,
  { groupId, groupName }: NamedGroup,
): Promise<void> {
  const name = cleanText(groupName);
  if (!name) return;
  const { rows } = await client.query(
    'SELECT TOP (1) 1 AS found FROM material_groups WHERE group_name = $1 AND id <> $2',
    [name, wholeNumber(groupId)],
  );
  if (rows.length) throw new Error('يوجد بالفعل مجموعة أخرى تحمل الاسم نفسه.');
}
