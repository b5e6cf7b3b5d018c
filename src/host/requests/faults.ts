/** Errors that no service means to raise. The log names the request that met them; the user reads a sentence of ours. */
import { AsyncLocalStorage } from 'node:async_hooks';

const requests = new AsyncLocalStorage<string>();

const faults = [TypeError, ReferenceError, RangeError, SyntaxError];

/** An error in the program itself, or a statement that the server doesn't understand. Triggers speak from 50000 on. */
function isFault(error: unknown): boolean {
  if (faults.some((fault) => error instanceof fault)) return true;
  const number = error instanceof Error && 'number' in error ? Number(error.number) : 0;
  return number > 0 && number < 50_000;
}

/** Whether the error is one. The log has it by then. */
export function logFault(error: unknown): boolean {
  const found = isFault(error);
  if (found) console.error(`The request ${requests.getStore()} failed:`, error);
  return found;
}

function refuse(error: unknown): never {
  if (!logFault(error)) throw error;
  throw new Error('حدث خطأ غير متوقع في البرنامج، ولم يكتمل الطلب.', { cause: error });
}

/** Answers as the work does. */
export function answerAs(request: string, work: () => unknown): unknown {
  return requests.run(request, () => {
    try {
      const answer = work();
      return answer instanceof Promise ? answer.catch(refuse) : answer;
    } catch (error) {
      return refuse(error);
    }
  });
}
