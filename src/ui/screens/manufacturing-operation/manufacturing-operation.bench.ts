/** How long a clerk waits for the window with three grids, in a company of 5,000 materials and 5,000 operations. */
import { openLargeProgram } from '../../../../tests/large-program.ts';

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  const program = await openLargeProgram();
  const opening = await program.timeOpening('manufacturing-operation', 'openManufacturingOperationWindow');
  row('Manufacturing operation: request to a window that takes keys', opening, '150 ms');
  await program.close();
}
