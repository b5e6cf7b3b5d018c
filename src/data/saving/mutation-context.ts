/** The one save or delete that a flow of work carries out. Every step of that flow sees it, and no other flow does. */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { DocumentKind } from '../../shared/documents/document-kinds.ts';

export interface StampedRecord {
  isNew: boolean;
  /** As in the operation. */
  known: string | undefined;
  isWritten?: boolean;
  /** Its new one. */
  updatedAt?: string;
}

/** Empty where the day doesn't matter. An opening may lie before the year of its file. */
export interface DocumentDay {
  day: string;
  isOpening: boolean;
}

export interface MutationContext {
  operationId: string;
  documentType: DocumentKind;
  /** Of the record that is changed; a generated one for a new record. */
  documentKey: string;
  /** As it was sent. */
  payload: Readonly<Record<string, unknown>>;
  userName: string;
  deviceId: string;
  isDeletion: boolean;
  /** Of a document that is typed now. */
  day?: DocumentDay;
  /** Of the current attempt, in the order in which they were resolved. */
  affectedMaterialIds: number[];
  /** Of a save, unless the last one wins, and of a deletion that names what was read. */
  stampedRecord?: StampedRecord;
  stockValidationComplete: boolean;
  stockValidationResult?: unknown;
}

const flows = new AsyncLocalStorage<MutationContext>();

export const runWithMutationContext = <Result>(context: MutationContext, work: () => Result): Result =>
  flows.run(context, work);

export const getMutationContext = (): MutationContext | undefined => flows.getStore();

export function resetStockMutationAttempt(context: MutationContext): MutationContext {
  context.affectedMaterialIds = [];
  context.stockValidationComplete = false;
  context.stockValidationResult = undefined;
  if (context.stampedRecord) context.stampedRecord.isWritten = false;
  return context;
}
