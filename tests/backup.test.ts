/** A backup is made and restored from the menu, and the user signs in to what it held. */
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { backUp, pressInQuestion, restore } from './backing-up.ts';
import { newCompany } from './desktop.ts';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
beforeEach(async () => {
  program = await startProgram();
});
afterEach(() => program.close());

test('what was saved after the backup is gone after the restore, and what was in it is back', async () => {
  const creating = program.ask('createCompany', newCompany());
  await pressInQuestion(program, 'فهمت');
  const { company } = (await creating) as { company: object };
  const signIn = async () => {
    const typed = { database: company, username: 'مدير', password: 'secret-1' };
    expect(await program.ask('verifyPassword', typed)).toMatchObject({ ok: true });
  };
  const add = (warehouseName: string) =>
    program.ask('saveWarehouseCard', { warehouseNumber: warehouseName, warehouseName });
  await signIn();
  await add('في النسخة');
  // The list of companies opens by itself at the first start.
  await (await program.window('open-database')).getByRole('button', { name: 'إلغاء' }).click();

  const path = join(program.userData, 'company.morvane-backup');
  await backUp(program, path);
  await add('بعد النسخة');

  await restore(program, path);
  expect(await program.ask('getActiveDatabase')).toBeNull();
  await signIn();
  expect(await program.ask('listWarehouseCards')).toMatchObject({
    warehouses: [{ warehouseName: 'في النسخة' }],
  });
}, 120_000);
