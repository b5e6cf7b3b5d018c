/** 20,000 materials: from the request to the drawn list, and from a typed letter to what it finds. */
import { openLargeProgram } from '../../../../tests/large-program.ts';
import { measureList } from '../../../../tests/searched-list.ts';

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await openLargeProgram();
  await program.query(
    `INSERT INTO material_groups (group_number, group_name)
     SELECT TOP (200) id, CONCAT(N'مجموعة ', id) FROM materials ORDER BY id`,
  );
  await program.query(
    `INSERT INTO materials (material_number, material_name, group_name, unit_name)
     SELECT CONCAT(n, '-', id), CONCAT(N'صنف ', id, '-', n), CONCAT(N'مجموعة ', id % 200 + 1), N'قطعة'
     FROM materials CROSS JOIN (VALUES (1), (2), (3)) AS more (n)`,
  );
  // The groups stand there first; the materials have come once the button for reading them rests.
  const isRead = '.commandbar:not(:has([aria-busy])) + .window__body';
  const directory = await measureList(program.page, {
    route: 'material-directory',
    request: 'openMaterialDirectoryWindow',
    rows: `${isRead} .directory > .panel:first-child [role="treeitem"]`,
    found: '.directory > .panel--grow [role="treeitem"]',
    text: 'صنف 1',
  });
  row('20,000 materials: request to the drawn directory', directory.opening, '500 ms');
  row('20,000 materials: typed text to what it finds there', directory.search, '100 ms');
  const picker = await measureList(program.page, {
    route: 'material-picker',
    request: 'openMaterialPickerWindow',
    rows: 'tbody > tr[aria-rowindex]',
    found: 'tbody > tr[aria-rowindex]',
    text: 'صنف 1',
  });
  row('20,000 materials: request to the drawn picker', picker.opening, '500 ms');
  row('20,000 materials: typed text to what the picker finds', picker.search, '100 ms');
  await program.close();
}
