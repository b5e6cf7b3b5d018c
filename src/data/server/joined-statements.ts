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

const NEXT = 'SELECT 1 AS morvane_next';

/**
 * The locks come first, and their results last. A server runs what follows a refused lock all the same: the failure that the
 * results bring leads to a ROLLBACK. Their own counts of rows would stand where those of the first statement are looked for.
 */
export function joinStatements(statements: readonly string[], locks: readonly string[]): string {
  const joined = statements.map((text) => text.replace(/;\s*$/, '')).join(`;\n${NEXT};\n`);
  if (locks.length === 0) return joined;
  const names = locks.map((_, index) => `@lock${index}`);
  const taking = locks.map((lock, index) => lock.replace(LOCK, `EXEC ${names[index]} = sp_getapplock`));
  return `SET NOCOUNT ON; DECLARE ${names.map((name) => `${name} INT`).join(', ')};
${taking.join(';\n')}; SET NOCOUNT OFF;
${joined};
${NEXT};
${names.map((name) => `SELECT ${name} AS result`).join(';\n')}`;
}

/** The result sets of each statement; those of the locks are the last. */
export function splitAnswers<Rows extends readonly object[]>(recordsets: readonly Rows[]): Rows[][] {
  const answers: Rows[][] = [[]];
  for (const rows of recordsets) {
    if (rows[0] && 'morvane_next' in rows[0]) answers.push([]);
    else answers.at(-1)!.push(rows);
  }
  return answers;
}
