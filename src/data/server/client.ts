/** The pool of connections to one database, and the client that it gives out for one piece of work. */
import { EventEmitter } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import type sql from 'mssql';
import { prepareSqlServerStatement } from '../dialect/prepare.ts';
import {
  parseSqlServerUrl,
  type SqlServerConfiguration,
  type SqlServerPoolOptions,
} from './connection-url.ts';
import { runWithSqlServerDeadlockRetry } from './deadlock-retry.ts';
import { bindValue, driverConfiguration, loadDriver, openInTime, type Driver } from './driver.ts';
import {
  describeFailedCommit,
  LOCK_TIMEOUT,
  mayBeCommitted,
  nameLostConnection,
  SQL_SERVER_DEADLOCK,
} from './failures.ts';
import { nameColumns, type ListedRows } from './named-rows.ts';

export type SqlRow = Record<string, unknown>;

export interface QueryResult<Row = SqlRow> {
  /** Of the first result set. */
  rows: Row[];
  /** Rows returned, or rows changed where none are returned. */
  rowCount: number;
  recordsets: SqlRow[][];
}

/** What reads, in a transaction or outside of one. */
export type Reader = Pick<SqlServerClient, 'query'>;

/** Whether a transaction was carried out, as its rows tell. Null: they don't tell. */
export type CommitProof = (reader: Reader) => Promise<boolean | null>;

/** A server that was started again answers within a minute. */
const COMMIT_PATIENCE_MS = 60_000;
const COMMIT_PAUSE_MS = 500;

const emptyResult = (): QueryResult<never> => ({ rows: [], rowCount: 0, recordsets: [] });

export class SqlServerPool {
  readonly url: string;
  readonly configuration: SqlServerConfiguration;
  #connecting: Promise<sql.ConnectionPool> | null = null;
  readonly #events = new EventEmitter();

  constructor(url: string, options: SqlServerPoolOptions = {}) {
    this.url = url;
    this.configuration = parseSqlServerUrl(url, options);
    // Without a listener an error of an idle connection would end the process.
    this.#events.on('error', () => undefined);
  }

  on(event: 'error', handler: (error: Error) => void): this {
    this.#events.on(event, handler);
    return this;
  }

  async connect(): Promise<SqlServerClient> {
    return new SqlServerClient(await loadDriver(), await this.#open());
  }

  async query<Row = SqlRow>(statement: string, values?: readonly unknown[]): Promise<QueryResult<Row>> {
    return (await this.connect()).query<Row>(statement, values);
  }

  async end(): Promise<void> {
    const pool = await this.#connecting?.catch(() => null);
    this.#connecting = null;
    await pool?.close();
  }

  #open(): Promise<sql.ConnectionPool> {
    this.#connecting ??= this.#connectDriver().catch((error: unknown) => {
      this.#connecting = null;
      throw error;
    });
    return this.#connecting;
  }

  async #connectDriver(): Promise<sql.ConnectionPool> {
    const driver = await loadDriver();
    const pool = new driver.ConnectionPool(driverConfiguration(this.configuration));
    pool.on('error', (error: Error) => this.#events.emit('error', error));
    return openInTime(pool, this.configuration.connectionTimeout);
  }
}

export class SqlServerClient {
  readonly dialect = 'sqlserver';
  readonly #driver: Driver;
  readonly #pool: sql.ConnectionPool;
  readonly #enqueue = createSqlServerRequestQueue();
  /** Tables that the open transaction has seen to, by name; empty again when it ends. */
  readonly preparedInTransaction = new Set<string>();
  #transaction: sql.Transaction | null = null;
  #afterCommit: (() => void)[] = [];
  #commitProof: CommitProof | null = null;

  constructor(driver: Driver, pool: sql.ConnectionPool) {
    this.#driver = driver;
    this.#pool = pool;
  }

  get inTransaction(): boolean {
    return this.#transaction !== null;
  }

  /** Runs once what is written now has been committed; never after a rollback. Outside a transaction it runs at once. */
  afterCommit(action: () => void): void {
    if (this.#transaction) this.#afterCommit.push(action);
    else action();
  }

  /** Asked when the connection is lost before the server has answered the COMMIT of the open transaction. */
  proveCommitBy(proof: CommitProof): void {
    this.#commitProof = proof;
  }

  /** Statements of one client run one at a time, in the order of the calls. */
  query<Row = SqlRow>(statement: string, values: readonly unknown[] = []): Promise<QueryResult<Row>> {
    const run = (): Promise<QueryResult<Row>> => this.executeQuery<Row>(statement, values);
    return this.#enqueue(() => {
      // A save runs again as a whole. A report has only this one statement, and changes nothing.
      const isReadAlone = !this.#transaction && /^\s*(?:SELECT|WITH)\b/i.test(statement);
      return isReadAlone ? runWithSqlServerDeadlockRetry(run) : run();
    });
  }

  async executeQuery<Row = SqlRow>(
    statement: string,
    values: readonly unknown[] = [],
  ): Promise<QueryResult<Row>> {
    const control = /^\s*(?:(BEGIN(?:\s+TRANSACTION)?)|(COMMIT)|(ROLLBACK))\s*;?\s*$/i.exec(statement);
    if (control?.[1]) return this.#begin();
    if (control?.[2]) return this.#commit();
    if (control?.[3]) return this.#rollback();

    const request = this.#transaction?.request() ?? this.#pool.request();
    request.arrayRowMode = true;
    let bound = 0;
    const prepared = prepareSqlServerStatement(
      {
        input: (name, value, type) => {
          bound += 1;
          bindValue(this.#driver, request, name, value, type);
        },
      },
      statement,
      values,
    );
    const isLock = /^EXEC(?:UTE)?\s+sp_getapplock\b/i.test(prepared);
    const text = isLock ? answerLockResult(prepared) : prepared;
    try {
      // A statement with parameters runs as a procedure of its own, with which its SET options end.
      const answer = bound ? await request.query(text) : await request.batch(text);
      const result = readAnswer<Row>(answer);
      if (isLock) assertLockGranted(result.rows[0] as SqlRow | undefined);
      return result;
    } catch (error) {
      nameLostConnection(error);
      if (logFailedStatements) console.error('[Morvane SQL Server] Query failed:\n%s', text);
      if (error instanceof Error) Object.assign(error, { failedSql: text });
      throw error;
    }
  }

  /** Hands out the rows of one plain T-SQL query as they arrive, each as a list: for tables too large to be held. */
  readRows(statement: string, onRow: (row: unknown[]) => void): Promise<void> {
    return this.#enqueue(async () => {
      const request = this.#transaction?.request() ?? this.#pool.request();
      request.stream = true;
      request.arrayRowMode = true;
      const failures: unknown[] = [];
      request.on('row', onRow);
      request.on('error', (error) => failures.push(error));
      // In this mode the driver never rejects.
      await request.batch(statement);
      if (failures.length === 0) return;
      nameLostConnection(failures[0]);
      throw failures[0];
    });
  }

  /** Begins a transaction that reads everything as it is now, while others go on saving. The database has to allow it. */
  beginSnapshot(): Promise<QueryResult<never>> {
    return this.#enqueue(() => this.#begin(this.#driver.ISOLATION_LEVEL.SNAPSHOT));
  }

  /** Nothing to give back: a client holds a connection only while a transaction is open. */
  release(): void {}

  async #begin(level = this.#driver.ISOLATION_LEVEL.READ_COMMITTED): Promise<QueryResult<never>> {
    if (this.#transaction) throw new Error('A SQL Server transaction is already active');
    this.#transaction = this.#pool.transaction();
    await this.#transaction.begin(level);
    return emptyResult();
  }

  async #commit(): Promise<QueryResult<never>> {
    const transaction = this.#transaction;
    if (!transaction) throw new Error('No SQL Server transaction is active');
    const proof = this.#commitProof;
    const actions = this.#forgetTransaction();
    await transaction.commit().catch(async (error: unknown) => {
      const failure = describeFailedCommit(error);
      const isCommitted = proof && mayBeCommitted(failure) ? await this.#findOut(proof) : null;
      if (!isCommitted) throw isCommitted === false ? error : failure;
    });
    for (const action of actions) action();
    return emptyResult();
  }

  /** Whoever has to save once more because nobody knows has the document twice. */
  async #findOut(proof: CommitProof): Promise<boolean | null> {
    const reader: Reader = { query: (statement, values) => this.executeQuery(statement, values) };
    for (const start = performance.now(); performance.now() - start < COMMIT_PATIENCE_MS;) {
      try {
        return await proof(reader);
      } catch {
        await pause(COMMIT_PAUSE_MS);
      }
    }
    return null;
  }

  async #rollback(): Promise<QueryResult<never>> {
    const transaction = this.#transaction;
    this.#forgetTransaction();
    await transaction?.rollback();
    return emptyResult();
  }

  #forgetTransaction(): (() => void)[] {
    const actions = this.#afterCommit;
    this.#transaction = null;
    this.#afterCommit = [];
    this.#commitProof = null;
    this.preparedInTransaction.clear();
    return actions;
  }
}

let logFailedStatements = false;

/** For development: the texts of failed statements go to the error stream. */
export function setFailedStatementLog(on: boolean): void {
  logFailedStatements = on;
}

/** The procedure tells a refusal by its return code alone, which no driver hands over. */
const answerLockResult = (statement: string): string =>
  `DECLARE @result INT; ${statement.replace(/^EXEC(?:UTE)?\s+/i, 'EXEC @result = ')}; SELECT @result AS result`;

const lockRefusals: Record<number, [reason: string, number?: number]> = {
  [-1]: ['another user holds it for too long', LOCK_TIMEOUT],
  [-2]: ['the request was cancelled'],
  [-3]: ['the request was chosen as the deadlock victim', SQL_SERVER_DEADLOCK],
};

function assertLockGranted(row: SqlRow | undefined): void {
  const result = Number(row?.result);
  if (result >= 0) return;
  const [reason, number] = lockRefusals[result] ?? ['the request is invalid'];
  throw Object.assign(new Error(`SQL Server did not grant the lock: ${reason}`), number && { number });
}

export type RequestQueue = <Result>(task: () => Promise<Result>) => Promise<Result>;

export function createSqlServerRequestQueue(): RequestQueue {
  let last: Promise<unknown> = Promise.resolve();
  return (task) => {
    const result = last.then(task);
    // What it answers may be large, and isn't held until the next one.
    const forget = (): void => undefined;
    last = result.then(forget, forget);
    return result;
  };
}

function readAnswer<Row>({ recordsets, rowsAffected }: sql.IResult<unknown>): QueryResult<Row> {
  const sets = (recordsets as unknown as ListedRows[]).map(nameColumns);
  const rows = sets[0];
  return { rows: (rows ?? []) as Row[], rowCount: rows?.length ?? rowsAffected[0] ?? 0, recordsets: sets };
}
