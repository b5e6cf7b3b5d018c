/** Prints a document whose copies are counted. */

import type { PrintedVariant } from '../../../contract/invoices.ts';
import { ask } from '../../bridge.ts';
import type { OpenDocument } from './use-document.ts';

/** Counted first, printed with the count before it: the second copy is the first that says so. */
export async function printCopy<Form extends { printCount: number }>(
  shown: OpenDocument<Form>,
  variant: PrintedVariant,
): Promise<void> {
  const { form, id } = shown.latest();
  const answer = id === null ? null : await shown.forShown(ask('markInvoicePrinted', { id, variant }));
  if (answer === undefined) return;
  window.print();
  if (answer?.ok) shown.fill({ printCount: answer.printCount || form.printCount + 1 } as Partial<Form>);
}
