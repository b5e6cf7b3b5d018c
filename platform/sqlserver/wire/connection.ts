/** One client's connection, from its first packet to its end. Knows messages and sessions, and no SQL. */
import type { Socket } from 'node:net';
import type { SignIn } from '../sign-in.ts';
import { SqlError, type Parameter, type Session } from '../types.ts';
import { change, newAnswer } from './answer.ts';
import { ByteReader, ProtocolError } from './bytes.ts';
import { loginAcknowledgement, preloginAnswer, readLogin } from './login.ts';
import { cutAnswer, joinMessages, packetType, sendInParts, type Message } from './packets.ts';
import { readTypedValue } from './read-value.ts';

/** The two messages of a login with the longest names that a server knows. */
const mostBeforeLogin = 8 * 1024;
/**
 * The bound for joining the packets of one message, in bytes.
 */
const largestMessage = 512 * 1024 * 1024;
const timeForLogin = 15_000;
/**
 * Counts what arrives in the call, so the statement and declarations of `sp_executesql` are among
 * them.
 */
const mostParameters = 2100;
/**
 * Clients may send this number in place of the name `sp_executesql`; both take the same path.
 */
const executeText = 10;
const snapshotIsolation = 5;
/**
 * Told to every client, whatever it asked for. The driver leaves Nagle's algorithm on, so each further packet of a
 * request waits 40 ms until the one before is acknowledged: a long INSERT took 45 ms instead of 1.
 */
const largestPacket = 32_767;

/**
 * Packets are joined to messages, queued and answered one at a time by `work`, so answers leave in
 * the order of their requests. Attentions alone pass the queue. Until `logIn` sets the session,
 * limits on bytes and time hold, and nothing but a prelogin or a login is answered.
 */
export function serveConnection(socket: Socket, signIn: SignIn): void {
  const joiner = joinMessages(largestMessage);
  let beforeLogin = 0;
  const queue: Message[] = [];
  // The size for answers until the login's own answer has told the client the larger one.
  let packetSize = 4096;
  let session: Session | null = null;
  let busy = false;
  /** Attentions that the running request has still to answer. */
  let attention = false;

  // Ends clients that connect and stay silent; a successful login or the close clears it.
  const loginTimer = setTimeout(() => socket.destroy(), timeForLogin);
  socket.setNoDelay(true);
  socket.on('error', () => socket.destroy());
  socket.on('close', () => {
    clearTimeout(loginTimer);
    // With the queue empty, `work` stops after the message it is at. Closing the session ends what
    // the client left open.
    queue.length = 0;
    session?.close();
  });
  socket.on('data', (chunk) => {
    // Nobody who hasn't shown a key takes room or time of the others.
    if (!session && (beforeLogin += chunk.length) > mostBeforeLogin) return socket.destroy();
    // An error thrown in this listener would reach the whole process; caught, it costs one
    // connection.
    try {
      for (const message of joiner.push(chunk)) take(message);
    } catch (error) {
      drop(error);
    }
  });

  const send = (answer: Buffer): void => void socket.write(cutAnswer(answer, packetSize));

  function drop(error: unknown): void {
    // Broken protocol is the client's doing and isn't logged; anything else is unexpected here.
    if (!(error instanceof ProtocolError)) console.error(error);
    socket.destroy();
  }

  function take(message: Message): void {
    if (message.type === packetType.attention) {
      // A queued attention would wait for the very statement it should stop. So it cancels at
      // once, and `work` confirms it after that statement's answer; when idle, it is confirmed
      // directly.
      if (busy) {
        attention = true;
        session?.cancel();
      } else send(newAnswer(false).finishAttention());
      return;
    }
    queue.push(message);
    // A running loop finds the message in the queue by itself. A second loop would mix two
    // answers.
    if (!busy) void work();
  }

  async function work(): Promise<void> {
    busy = true;
    try {
      for (let message = queue.shift(); message && !socket.destroyed; message = queue.shift()) {
        await answer(message);
        if (attention) {
          attention = false;
          send(newAnswer(false).finishAttention());
        }
      }
    } catch (error) {
      drop(error);
    } finally {
      busy = false;
    }
  }

  async function answer(message: Message): Promise<void> {
    if (message.type === packetType.prelogin) return send(preloginAnswer());
    if (message.type === packetType.login && !session) return logIn(message.data);
    if (!session) throw new ProtocolError('The client has not signed in.');
    // The client withdrew this message while sending it, so nothing of it is run; it still gets an
    // empty answer to end its wait.
    if (message.ignored) return send(newAnswer(message.type === packetType.procedure).finish());
    const reader = new ByteReader(message.data);
    // The length counts its own four bytes: 22 means 18 more to skip. Below 4 the step is
    // negative, which the reader refuses.
    reader.skip(reader.uint32() - 4); // transaction and trace heads; one session has one transaction
    switch (message.type) {
      case packetType.batch:
        // Two bytes make a unit, so an odd byte at the end is left unread.
        return runText(session, reader.text(Math.floor(reader.left / 2)));
      case packetType.procedure:
        return callProcedure(session, reader);
      case packetType.transaction:
        return changeTransaction(session, reader);
      default:
        throw new ProtocolError(`A message of type ${message.type} is not known.`);
    }
  }

  async function logIn(data: Buffer): Promise<void> {
    const login = readLogin(data);
    const reply = newAnswer(false);
    try {
      const opened = await signIn(login, () => socket.destroy());
      // The client left during the sign-in. Its 'close' came while `session` was still null, so
      // the new session has to be closed here.
      if (socket.destroyed) return opened.close();
      session = opened;
    } catch (error) {
      // A refusal is told to the client before the connection ends; other errors go up to `work`,
      // which drops it.
      if (!(error instanceof SqlError)) throw error;
      reply.error(error);
      socket.end(cutAnswer(reply.finish(), packetSize));
      return;
    }
    // Left running, the timer would cut a signed-in client after 15 seconds.
    clearTimeout(loginTimer);
    reply.changed(change.database, session.database, 'master');
    reply.collation();
    reply.changed(change.language, 'us_english', '');
    reply.changed(change.packetSize, String(largestPacket), '4096');
    reply.raw(loginAcknowledgement());
    send(reply.finish());
    // Set after sending, as the client learns of the new size from this answer and still reads it
    // in packets of 4096.
    packetSize = largestPacket;
  }

  /** An error may have ended the transaction that the client believes in. */
  function tellLostTransaction(opened: Session, before: bigint, reply: ReturnType<typeof newAnswer>): void {
    // Without this the client would go on believing in a transaction that the session no longer
    // has.
    if (before !== 0n && opened.transaction === 0n) reply.transactionChanged(change.rollback, before);
  }

  async function runText(opened: Session, text: string): Promise<void> {
    const sending = sendInParts(socket, packetSize);
    const reply = newAnswer(false, sending.part);
    // "SET TRANSACTION ISOLATION LEVEL SNAPSHOT; BEGIN TRAN" gives `level` and `begin`, "ROLLBACK
    // TRAN" gives `end`. Other text gives neither and runs as SQL, a lone "BEGIN TRAN" included.
    const [, level, begin, end] = writtenOrder.exec(text) ?? [];
    const order = begin ?? end;
    if (order) {
      await carryOut(
        opened,
        order.toLowerCase() as TransactionOrder,
        reply,
        level?.toLowerCase() === 'snapshot',
      );
    } else {
      const before = opened.transaction;
      await opened.run(text, null, reply);
      tellLostTransaction(opened, before, reply);
    }
    sending.end(reply.finish());
  }

  async function callProcedure(opened: Session, reader: ByteReader): Promise<void> {
    const sending = sendInParts(socket, packetSize);
    const reply = newAnswer(true, sending.part);
    // Read before anything runs, to be compared with what is left afterwards.
    const before = opened.transaction;
    let returned = 0;
    try {
      const nameLength = reader.uint16();
      // A length of 0xffff says that a number follows instead of a name.
      const procedure = nameLength === 0xffff ? reader.uint16() : reader.text(nameLength);
      reader.skip(2);
      const parameters = readParameters(reader);
      if (parameters.length > mostParameters) {
        throw new SqlError(
          8003,
          `The incoming request has too many parameters. The server supports a maximum of ${mostParameters} parameters. Reduce the number of parameters and resend the request.`,
        );
      }
      if (procedure === executeText || String(procedure).toLowerCase() === 'sp_executesql') {
        // The first parameter is the statement itself; `nameParameters` takes it off and pairs the
        // values with their declarations.
        await opened.run(String(parameters[0]?.value ?? ''), nameParameters(parameters), reply);
      } else if (typeof procedure === 'string') {
        ({ returned } = await opened.call(procedure, parameters, reply));
      } else throw new SqlError(2812, `Could not find stored procedure number ${procedure}.`);
    } catch (error) {
      // An SQL error becomes part of the answer, which is then finished as usual. A protocol error
      // goes on and closes the connection.
      if (!(error instanceof SqlError)) throw error;
      reply.error(error);
    }
    tellLostTransaction(opened, before, reply);
    sending.end(reply.finish(returned));
  }

  async function changeTransaction(opened: Session, reader: ByteReader): Promise<void> {
    const reply = newAnswer(false);
    const request = reader.uint16();
    const order = transactionOrders[request];
    if (order) {
      await carryOut(
        opened,
        order,
        reply,
        order === 'begin' && reader.left > 0 && reader.byte() === snapshotIsolation,
      );
    } else {
      reply.error(
        new SqlError(
          8624,
          `This server doesn't know transaction request ${request}: savepoints are not supported.`,
        ),
      );
    }
    send(reply.finish());
  }

  async function carryOut(
    opened: Session,
    order: TransactionOrder,
    reply: ReturnType<typeof newAnswer>,
    isSnapshot = false,
  ): Promise<void> {
    const before = opened.transaction;
    try {
      if (order === 'begin') {
        await opened.begin(isSnapshot);
        // A begin inside an open transaction tells the client nothing, since it already has a
        // number.
        if (before === 0n) reply.transactionChanged(change.begin, opened.transaction);
        return;
      }
      if (before === 0n) {
        const [number, name] = order === 'commit' ? [3902, 'COMMIT'] : [3903, 'ROLLBACK'];
        throw new SqlError(number, `The ${name} TRANSACTION request has no corresponding BEGIN TRANSACTION.`);
      }
      await opened[order]();
      // The number from before is sent, as the session has given it up by now.
      reply.transactionChanged(change[order], before);
    } catch (error) {
      if (!(error instanceof SqlError)) throw error;
      reply.error(error);
      // A commit that fails may have ended the transaction too; the client then reads the error
      // first and the rollback after it.
      tellLostTransaction(opened, before, reply);
    }
  }
}

type TransactionOrder = 'begin' | 'commit' | 'rollback';
/**
 * Numbers that aren't listed give undefined, which `changeTransaction` answers with error 8624.
 */
const transactionOrders: Partial<Record<number, TransactionOrder>> = {
  5: 'begin',
  7: 'commit',
  8: 'rollback',
};

/** ODBC drivers write them as texts of their own. */
const writtenOrder =
  /^\s*(?:set transaction isolation level ([\w ]+);\s*(begin)|(commit|rollback)) tran;?\s*$/i;

/** ODBC drivers give them by place alone, in the order of the second one: "@P1 int, @P2 nvarchar(4000)". */
function nameParameters([, declared, ...given]: Parameter[]): Parameter[] {
  const names = String(declared?.value ?? '').match(/@\w+(?=\s)/g) ?? [];
  // Places start after the first two parameters, so the third one sent gets `names[0]`. A name
  // that the client sent itself wins.
  return given.map((parameter, place) => ({ ...parameter, name: parameter.name || (names[place] ?? '') }));
}

function readParameters(reader: ByteReader): Parameter[] {
  const parameters: Parameter[] = [];
  // The parameters have no count in front; they end where the message does. Each read must
  // therefore stop exactly at the next name, and a call without parameters gives an empty list.
  while (reader.left > 0) {
    const name = reader.shortText();
    reader.skip(1);
    parameters.push({ name, ...readTypedValue(reader) });
  }
  return parameters;
}
