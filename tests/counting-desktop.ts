/** Saves transfers that read a number, wait and write it back raised: two at once would lose one. */
import { setTimeout as wait } from 'node:timers/promises';
import { withCompanyTransaction } from '../src/data/clients.ts';
import { replaceDocumentService } from '../src/data/saving/document-services.ts';
import { saveSqlServerDocument } from '../src/data/saving/save-path.ts';
import { requireActiveDatabaseName, session } from '../src/data/session.ts';
import type { DocumentKind } from '../src/shared/documents/document-kinds.ts';
import { connectSecondDesktop } from './company.ts';

/**
 * Replaces the saving of one document kind with a read, a wait and an insert inside a company
 * transaction, so that overlapping saves show in the stored amounts. Without TEST_PORT in the
 * environment, importing it only offers that replacement. With it, the process connects as a
 * second desktop, says 'ready', saves on each message from its parent and exits when the parent
 * disconnects.
 */
const saveTransfer = saveSqlServerDocument as unknown as (
  kind: DocumentKind,
  record: object,
) => Promise<object>;

const { TEST_PORT, TEST_DATABASE = '' } = process.env;

export function registerCountingTransfer(halfWay: () => Promise<unknown> = () => wait(5)): void {
  replaceDocumentService('transfer-operation', {
    save: () =>
      withCompanyTransaction(requireActiveDatabaseName(), async (client) => {
        // An empty table gives 0, so the first amount is 1. If two saves both read 4, both would
        // write 5.
        const { rows } = await client.query(
          'SELECT COALESCE(MAX(amount), 0) AS amount FROM transfer_operations',
        );
        const amount = Number(rows[0]?.amount) + 1;
        const saved = await client.query(
          'INSERT INTO transfer_operations (amount) VALUES ($1) RETURNING id',
          [amount],
        );
        await halfWay();
        return { id: Number(saved.rows[0]?.id), amount };
      }),
  });
}

if (TEST_PORT) {
  await connectSecondDesktop();
  session.activeDatabase = { name: '', file: '', provider: '', database: TEST_DATABASE };
  session.activeUserName = 'other';
  process.on('message', (message: { saves?: number }) => {
    void (async () => {
      // Without a count, the single save stops after its insert, reports 'half-way' and keeps its
      // transaction open for a minute.
      registerCountingTransfer(
        message.saves
          ? undefined
          : async () => {
              process.send?.('half-way');
              await wait(60_000);
            },
      );
      for (let save = 0; save < (message.saves ?? 1); save += 1) {
        await saveTransfer('transfer-operation', {});
      }
      process.send?.('done');
    })();
  });
  process.once('disconnect', () => process.exit());
  process.send?.('ready');
}
