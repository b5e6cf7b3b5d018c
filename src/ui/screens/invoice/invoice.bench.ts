/** What a clerk waits for in a company of 50,000 invoices and 5,000 materials. */
import { medianTime, openLargeProgram } from '../../../../tests/large-program.ts';

type WindowPage = Window & { morvaneWindow: Record<string, (argument?: unknown) => unknown> };

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await openLargeProgram();
  const opening = await program.timeOpening('sales-invoice', 'openSalesInvoiceWindow');
  row('Invoice: request to a window that takes keys', opening, '150 ms');
  for (const [index, lines] of [30, 999].entries()) {
    await program.query(
      `INSERT INTO sales_invoice_lines (invoice_id, line_no, item_name, material_id, unit_name, quantity, price)
       SELECT TOP (${lines - 10}) ${index + 1}, 10 + id, material_name, id, unit_name, 2, 5 FROM materials ORDER BY id`,
    );
    const keys = await program.page.evaluate(typeQuantities, index + 1);
    row(`Invoice of ${lines} lines: the page's work for a key`, medianTime(keys), '16 ms');
  }
  await program.close();
}

/** In a stored invoice, for 60 keys: from the event to the page's finished work, layout included. */
async function typeQuantities(invoicePosition: number): Promise<number[]> {
  const frame = () => new Promise(requestAnimationFrame);
  const pageOf = (route: string) =>
    document.querySelector<HTMLIFrameElement>(`iframe[data-route="${route}"]:not([data-hidden])`)
      ?.contentWindow as WindowPage | undefined;
  const quantities = () =>
    pageOf('sales-invoice')?.document.querySelectorAll<HTMLInputElement>('[data-column="quantity"]') ?? [];
  void pageOf('main')!.morvaneWindow.openSalesInvoiceWindow!({ invoicePosition });
  while (!quantities()[0]?.value) await frame();
  const times: number[] = [];
  for (const cell of [...quantities()].slice(0, 6)) {
    cell.focus();
    for (let text = '1'; text.length <= 10; text += '1') {
      await frame();
      const start = performance.now();
      Object.getOwnPropertyDescriptor(Object.getPrototypeOf(cell), 'value')!.set!.call(cell, text);
      cell.dispatchEvent(new Event('input', { bubbles: true }));
      await Promise.resolve();
      cell.ownerDocument.body.getBoundingClientRect();
      times.push(performance.now() - start);
    }
  }
  void pageOf('sales-invoice')!.morvaneWindow.close!();
  await new Promise((done) => setTimeout(done, 500));
  return times;
}
