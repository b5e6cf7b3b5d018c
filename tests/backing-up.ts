/** Backup and restore as a user starts them: from the menu "ملف", with Enter. */
import type { FrameLocator } from 'playwright-core';
import type { TestProgram } from './program.ts';

export const pressInQuestion = ({ surface }: TestProgram, button: string) =>
  surface.getByRole('alertdialog').getByRole('button', { name: button }).click();

async function start(
  { surface, window: pageOf }: TestProgram,
  operation: string,
  dialog: 'save' | 'open',
  path: string,
): Promise<FrameLocator> {
  const main = await pageOf('main');
  await main.getByRole('button', { name: 'ملف', exact: true }).click();
  const menu = surface.locator('iframe[data-route="menu-overlay"]').contentFrame();
  await menu.getByRole('menuitem', { name: operation }).click();
  const window = surface.locator('iframe[data-route="backup-action"]:not([data-hidden])').contentFrame();
  await window.getByRole('button', { name: operation }).waitFor();
  await surface.keyboard.press('Enter');
  const question = surface.locator(`[data-dialog="${dialog}"]`);
  await question.locator('input[name=path]').fill(path);
  await question.getByRole('button', { name: dialog === 'save' ? 'حفظ' : 'فتح' }).click();
  return window;
}

export async function backUp(program: TestProgram, path: string): Promise<void> {
  const window = await start(program, 'إنشاء نسخة احتياطية', 'save', path);
  await window.getByText('تم إنشاء النسخة الاحتياطية بنجاح.').waitFor();
  await window.locator('footer').getByRole('button', { name: 'إغلاق' }).click();
}

/** No company is open afterwards. */
export async function restore(program: TestProgram, path: string): Promise<void> {
  const window = await start(program, 'استعادة نسخة احتياطية', 'open', path);
  await pressInQuestion(program, 'استعادة');
  await window.getByText('تمت استعادة النسخة الاحتياطية بنجاح.').waitFor();
}
