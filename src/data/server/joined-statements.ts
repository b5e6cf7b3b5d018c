/** Several statements as one request, and their answers apart again: over a long line each trip takes longer than its work. */

const LOCK = /^\s*EXEC(?:UTE)?\s+sp_getapplock\b/i;
const PLAIN_LOCK = /^EXEC sp_getapplock @Resource=N'[\w-]+', @LockMode='\w+', @LockOwner='Transaction'$/;
const READ = /^\s*SELECT\b(?![^]*\b(?:INSERT|UPDATE|DELETE|MERGE|EXEC|INTO)\b)/i;

export const isLock = (statement: string): boolean => LOCK.test(statement);

/** Without an end of patience, so that whoever asks needn't wait for the answer: the next statement does. */
export const isPlainLock = (statement: string): boolean => PLAIN_LOCK.test(statement);

/** Only such may join others: whoever writes has to know first what came of it. */
export const onlyReads = (statement: string): boolean => READ.test(statement);

/** The procedure tells a refusal by its return code alone, which no driver hands over. */
export const answerLockResult = (statement: string): string =>
  `DECLARE @result INT; ${statement.replace(LOCK, 'EXEC @result = sp_getapplock')}; SELECT @result AS result`;

/** Behind each statement: the drivers tell the counts of several in one request differently, and ODBC leaves some out. */
const END = 'SELECT @@ROWCOUNT AS morvane_changed';

/**
 * The locks come first, and their results last. A server runs what follows a refused lock all the same: the failure that the
 * results bring leads to a ROLLBACK.
 */
export function joinStatements(statements: readonly string[], locks: readonly string[]): string {
  const names = locks.map((_, index) => `@lock${index}`);
  const joined = [
    ...names.map((name) => `DECLARE ${name} INT`),
    ...locks.map((lock, index) => lock.replace(LOCK, `EXEC ${names[index]} = sp_getapplock`)),
    ...statements.flatMap((text) => [text.replace(/;\s*$/, ''), END]),
    ...names.map((name) => `SELECT ${name} AS result`),
  ];
  return `${joined.join(';\n')};`;
}

interface SplitAnswers<Rows> {
  answers: { recordsets: Rows[]; changed: number }[];
  lockResults: Rows[];
}

export function splitAnswers<Rows extends readonly object[]>(
  recordsets: readonly Rows[],
): SplitAnswers<Rows> {
  const answers: SplitAnswers<Rows>['answers'] = [];
  let own: Rows[] = [];
  for (const rows of recordsets) {
    const [row] = rows;
    if (row && 'morvane_changed' in row) {
      answers.push({ recordsets: own, changed: Number(row.morvane_changed) });
      own = [];
    } else own.push(rows);
  }
  return { answers, lockResults: own };
}
