/** What saves need of the layers above them, which they can't import. The program fills it in when it starts. */
import type { DocumentKind } from '../../shared/documents/document-kinds.ts';
import type { SqlServerClient } from '../server/client.ts';
import type { SessionHandle } from '../session.ts';
import type { DocumentDay, MutationContext } from './mutation-context.ts';

/** Holds the counters of the tables before the first write, and carries the proofs on after the last one. */
export interface TransactionEnds {
  begin: (client: SqlServerClient, context: MutationContext) => Promise<unknown>;
  end: (client: SqlServerClient, context: MutationContext) => Promise<unknown>;
}

export interface StockChecks extends TransactionEnds {
  /** Costs what the document has moved, and refuses it where less than nothing would be left. */
  check: (client: SqlServerClient, context: MutationContext) => Promise<unknown>;
}

interface SaveSlots {
  /** Who was let in without the server is checked before anything of his reaches it: he may have been disabled. */
  confirmSignIn: () => Promise<void>;
  /** For whoever is refused because his session was ended: he signs in again and saves once more. */
  leadBackIn: (ended: SessionHandle | null) => void;
  /** What is saved in an ended year, or outside that of the file, doesn't reach the next year's file. */
  fileYear: {
    isQuestionable: (client: SqlServerClient, document: DocumentDay) => Promise<boolean>;
    /** Fails when the user doesn't want it. */
    confirm: (databaseName: string, document: DocumentDay) => Promise<void>;
  } | null;
  stock: StockChecks | null;
  /** Cards and settings from which something is derived. */
  cards: Partial<Record<DocumentKind, TransactionEnds>>;
  /** The accounting engine brings its figures up to date after a save. */
  refreshEngine: (kind: DocumentKind) => void;
}

export const saveSlots: SaveSlots = {
  confirmSignIn: () => Promise.resolve(),
  leadBackIn: () => undefined,
  fileYear: null,
  stock: null,
  cards: {},
  refreshEngine: () => undefined,
};
