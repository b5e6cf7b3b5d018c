/** What each save does between BEGIN and COMMIT, in this order on all desktops: another one, and two would wait for each other. */
import { isStockDocument } from '../../shared/documents/document-kinds.ts';
import type { SqlServerClient } from '../server/client.ts';
import { refuseOwnEndedSession, takeFileTurn } from './file-turn.ts';
import { together } from '../together.ts';
import type { MutationContext } from './mutation-context.ts';
import { findWrittenRecord } from './record-stamps.ts';
import { saveSlots } from './slots.ts';
import { checkStockOnce, STOCK_MUTATION_LOCK_SQL } from './stock-safety.ts';

/** The user has to be asked first. Meanwhile nobody shall wait for his locks. */
export class QuestionableYearError extends Error {}

async function refuseQuestionableYear(client: SqlServerClient, { day }: MutationContext): Promise<void> {
  if (day && (await saveSlots.fileYear?.isQuestionable(client, day))) throw new QuestionableYearError();
}

export async function saveInTransaction<Result>(
  client: SqlServerClient,
  context: MutationContext,
  write: () => Promise<Result>,
): Promise<Result> {
  const { documentType } = context;
  const isStock = isStockDocument(documentType);
  const ends = isStock ? saveSlots.stock : saveSlots.cards[documentType];

  client.sendTogether = true;
  await takeFileTurn(client, 'Shared');
  if (isStock || documentType === 'material-card') await client.query(STOCK_MUTATION_LOCK_SQL);
  await together([
    ends?.begin(client, context),
    refuseOwnEndedSession(client),
    refuseQuestionableYear(client, context),
  ]);

  const record = findWrittenRecord(client, context);
  await record?.compare();
  const saved = await write();
  await checkStockOnce(client);
  await together([ends?.end(client, context), record?.readNewStamp(saved)]);
  return saved;
}
