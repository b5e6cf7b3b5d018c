/**
 * Stock documents of one company are saved one after the other, on all desktops together: each transaction takes
 * one lock right after BEGIN, and its stock is checked before COMMIT.
 */
import { isStockDocument, type DocumentKind } from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import type { SqlServerClient, SqlServerPool } from '../server/client.ts';
import { joinCompanyFile } from './file-turn.ts';
import { getMutationContext, type MutationContext } from './mutation-context.ts';

export const STOCK_MUTATION_LOCK_SQL =
  "EXEC sp_getapplock @Resource=N'morvane-stock-mutations', @LockMode='Exclusive', @LockOwner='Transaction'";

export type StockCommitValidator = (client: SqlServerClient, context: MutationContext) => Promise<unknown>;

let stockCommitValidator: StockCommitValidator | null = null;

export function setStockCommitValidator(validator: StockCommitValidator | null): void {
  stockCommitValidator = validator;
}

/** Runs right after the lock of each transaction, and right before its COMMIT. */
export interface StockTransactionEnds {
  begin: (client: SqlServerClient, context: MutationContext) => Promise<void>;
  end: (client: SqlServerClient, context: MutationContext) => Promise<void>;
}

let stockTransactionEnds: StockTransactionEnds | null = null;

export function setStockTransactionEnds(ends: StockTransactionEnds | null): void {
  stockTransactionEnds = ends;
}

const cardEnds = new Map<DocumentKind, StockTransactionEnds>();

/** For cards and settings from which something is derived. Materials take their turn with stock documents. */
export function setCardTransactionEnds(kind: DocumentKind, ends: StockTransactionEnds): void {
  cardEnds.set(kind, ends);
}

function currentEnds(): { context: MutationContext; ends?: StockTransactionEnds | null } | null {
  const context = getMutationContext();
  if (!context) return null;
  const { documentType } = context;
  return { context, ends: isStockDocument(documentType) ? stockTransactionEnds : cardEnds.get(documentType) };
}

const takesTurn = ({ documentType }: MutationContext): boolean =>
  isStockDocument(documentType) || documentType === 'material-card';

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
export async function validateCurrentStockMutation(client: SqlServerClient): Promise<unknown> {
  const context = currentStockMutation();
  if (!context || !stockCommitValidator) return undefined;
  if (!context.stockValidationComplete) {
    context.stockValidationResult = await stockCommitValidator(client, context);
    context.stockValidationComplete = true;
  }
  return context.stockValidationResult;
}

const instrumented = new WeakSet<object>();

/** Makes the clients of a company pool take the lock and run the check. */
export function instrumentSqlServerPool<Pool extends Pick<SqlServerPool, 'connect'>>(pool: Pool): Pool {
  if (instrumented.has(pool)) return pool;
  instrumented.add(pool);
  const connect = pool.connect.bind(pool);
  pool.connect = async () => instrumentClient(await connect());
  return pool;
}

function instrumentClient(client: SqlServerClient): SqlServerClient {
  if (instrumented.has(client)) return client;
  instrumented.add(client);
  const query = client.query.bind(client);
  client.query = async (statement, values) => {
    const current = currentEnds();
    if (current && /^\s*COMMIT\b/i.test(statement)) {
      await validateCurrentStockMutation(client);
      await current.ends?.end(client, current.context);
    }
    const result = await query(statement, values);
    if (current && /^\s*BEGIN\b/i.test(statement)) {
      await joinCompanyFile(client);
      if (takesTurn(current.context)) await query(STOCK_MUTATION_LOCK_SQL);
      await current.ends?.begin(client, current.context);
    }
    return result as never;
  };
  return client;
}
