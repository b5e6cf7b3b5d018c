/** Stock documents of one company are saved one after the other, on all desktops together, and their stock is checked before COMMIT. */
import { isStockDocument } from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import type { SqlServerClient } from '../server/client.ts';
import { getMutationContext, type MutationContext } from './mutation-context.ts';
import { saveSlots } from './slots.ts';

export const STOCK_MUTATION_LOCK_SQL =
  "EXEC sp_getapplock @Resource=N'morvane-stock-mutations', @LockMode='Exclusive', @LockOwner='Transaction'";

function currentStockMutation(): MutationContext | null {
  const context = getMutationContext();
  return context && isStockDocument(context.documentType) ? context : null;
}

/** Stock services report the materials that they have resolved; the check looks at these. */
export function recordStockMutationMaterials(
  rows: readonly { materialId?: unknown; material_id?: unknown }[],
): void {
  const context = currentStockMutation();
  if (!context) return;
  const ids = rows.map((row) => Math.trunc(storedNumber(row.materialId ?? row.material_id)));
  context.affectedMaterialIds = [...new Set([...context.affectedMaterialIds, ...ids.filter((id) => id > 0)])];
}

/**
 * Checks once in each attempt. A service that needs the result before COMMIT asks for it here, and changes nothing of its
 * document's stock afterwards.
 */
export async function checkStockOnce(client: SqlServerClient): Promise<unknown> {
  const context = currentStockMutation();
  const { stock } = saveSlots;
  if (!context || !stock) return undefined;
  if (!context.stockValidationComplete) {
    context.stockValidationResult = await stock.check(client, context);
    context.stockValidationComplete = true;
  }
  return context.stockValidationResult;
}
