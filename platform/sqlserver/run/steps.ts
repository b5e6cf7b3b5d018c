/** What the statements of a compiled batch become, how one waits for its locks, and which errors end what. */
import type { CompileContext, Plan } from '../context.ts';
import { onlyReads, type Waiting } from '../transactions.ts';
import type { ObjectName } from '../tree/nodes.ts';
import { SqlError } from '../types.ts';
import { isLong, readApart, readMoment } from './long-reads.ts';
import type { Running } from './running.ts';

export type Step = (running: Running) => Waiting;

/** Compiles now, and again when the schema has changed before the statement is reached. */
export function planned<T extends { reads: Plan['reads'] }>(
  compile: (context: CompileContext) => T,
  context: CompileContext,
): (running: Running) => Waiting<T> {
  const { catalogue } = context.database;
  let version = catalogue.version;
  let plan: T | null = null;
  try {
    plan = compile(context);
  } catch (error) {
    if (!(error instanceof SqlError && error.number === 208)) throw error;
  }
  return function* ({ context: now, transactions }) {
    const { lockTimeout } = now.session;
    for (;;) {
      if (!plan || version !== catalogue.version) {
        plan = yield* transactions.compiled(() => compile(now), lockTimeout);
        version = catalogue.version;
      }
      if (transactions.moment && plan.reads.length && !('long' in plan)) throw onlyReads();
      yield* transactions.read(plan.reads, lockTimeout);
      if (version === catalogue.version) return plan;
    }
  };
}

export function planStep(
  compile: (context: CompileContext) => Plan,
  context: CompileContext,
  target: ObjectName | null,
): Step {
  const ready = planned(compile, context);
  return function* (running) {
    let plan = yield* ready(running);
    if (running.transactions.moment && plan.reads.length) return yield* readMoment(plan, running);
    while (isLong(plan, running)) {
      if (yield* readApart(plan, running)) return;
      plan = yield* ready(running);
    }
    if (!plan.writes) return plan.run(running.context);
    const { catalogue } = running.context.database;
    const { version } = catalogue;
    yield* writing(running, target, () => {
      (catalogue.version === version ? plan : compile(running.context)).run(running.context);
    });
  };
}

/** Inside a trigger the outer statement holds the turn and undoes everything. */
export function* writing(running: Running, target: ObjectName | null, work: () => void): Waiting {
  const { context, transactions } = running;
  if (context.triggerLevel > 0) return work();
  const databases = [context.database];
  const named = target && target.parts.length === 3 && target.parts[0];
  const other = named ? context.findDatabase(named) : null;
  if (other && other !== context.database) databases.push(other);
  yield* transactions.write(databases, context.session.lockTimeout, work);
}

// ── errors ───────────────────────────────────────────────────────────────────────────────────────────────────

/** After these the statement is undone and the batch goes on; any other error ends the batch. */
const endsStatementOnly: ReadonlySet<number> = new Set([
  220, 512, 515, 544, 545, 547, 2601, 2627, 2628, 8115, 8134, 1222,
]);
/** These take the whole transaction with them. */
const endsTransaction: ReadonlySet<number> = new Set([241, 242, 245, 248, 1205, 8114]);

const failedInTrigger = new WeakSet<Error>();

/** Whatever goes wrong inside a trigger takes the transaction with it. */
export function failInTrigger(error: unknown): void {
  if (error instanceof SqlError) failedInTrigger.add(error);
}

export function* runSteps(steps: Step[], running: Running): Waiting {
  for (const step of steps) {
    try {
      yield* step(running);
    } catch (error) {
      if (running.context.triggerLevel > 0 || !goesOnAfter(error, running)) throw error;
      running.context.rowCount = 0n;
      running.context.output.error(error);
    }
  }
}

function goesOnAfter(error: unknown, { context }: Running): error is SqlError {
  return (
    error instanceof SqlError &&
    endsStatementOnly.has(error.number) &&
    !failedInTrigger.has(error) &&
    !context.session.options.has('XACT_ABORT')
  );
}

/** Whether an error that ended the batch ends the session's transaction too. */
export function takesTransaction(error: SqlError, options: ReadonlySet<string>): boolean {
  return endsTransaction.has(error.number) || failedInTrigger.has(error) || options.has('XACT_ABORT');
}
