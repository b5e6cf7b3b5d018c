import { closePrinter, printDocument } from './print.ts';

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const line =
    '<tr><td>2026-01-05</td><td>فاتورة مبيعات</td><td>1250.50</td><td>0.00</td><td>9312.75</td></tr>';
  const table = (lines: number) => `<html dir="rtl"><table>${line.repeat(lines)}</table></html>`;
  const cases = [
    { name: 'PDF of one page, browser start included', lines: 20, budget: '1.5 s' },
    { name: 'PDF of one page', lines: 20 },
    { name: 'PDF of 2,000 lines', lines: 2000 },
  ];
  for (const { name, lines, budget } of cases) {
    const start = performance.now();
    await printDocument(table(lines), {});
    row(name, `${((performance.now() - start) / 1000).toFixed(2)} s`, budget);
  }
  await closePrinter();
}
