#!/usr/bin/env node
/**
 * A small `sqlcmd`: runs one text or file on a server and prints what comes back. It knows the options that this
 * program uses and a few neighbours, and names every other one as missing.
 */
import { readFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { hostname } from 'node:os';
import { Connection, Request } from 'tedious';
import { readAddress } from './address.ts';
import { folderFrom, localCredentials, type LocalCredentials } from './place.ts';

interface Options {
  server: string;
  user: string | null;
  database: string;
  encrypt: boolean;
  trust: boolean;
  stopAtError: boolean;
  loginSeconds: number;
  text: string | null;
  file: string | null;
  variables: Map<string, string>;
}

const { env } = process;

function refuse(message: string): never {
  console.error(`Sqlcmd: ${message}`);
  process.exit(1);
}

function readOptions(given: string[]): Options {
  const options: Options = {
    server: env['SQLCMDSERVER'] ?? '.',
    user: env['SQLCMDUSER'] ?? null,
    database: env['SQLCMDDBNAME'] ?? 'master',
    encrypt: false,
    trust: false,
    stopAtError: false,
    loginSeconds: 8,
    text: null,
    file: null,
    variables: new Map(),
  };
  while (given.length) {
    const option = given.shift()!;
    const value = (): string => {
      // As written by the tool itself: `-l8` and `-l 8` mean the same.
      const found = option.length > 2 ? option.slice(2) : given.shift();
      return found ?? refuse(`'${option}': Missing argument. Enter '-?' for help.`);
    };
    switch (option.slice(0, 2)) {
      case '-S':
        options.server = value();
        break;
      case '-U':
        options.user = value();
        break;
      case '-E':
        options.user = null;
        break;
      case '-d':
        options.database = value();
        break;
      case '-N':
        options.encrypt = true;
        break;
      case '-C':
        options.trust = true;
        break;
      case '-b':
        options.stopAtError = true;
        break;
      case '-l':
        options.loginSeconds = Number(value());
        break;
      case '-Q':
        options.text = value();
        break;
      case '-i':
        options.file = value();
        break;
      case '-v': {
        const [name = '', ...rest] = value().split('=');
        options.variables.set(name.toLowerCase(), rest.join('=').replace(/^"(.*)"$/, '$1'));
        break;
      }
      case '-?':
        console.log(
          'usage: sqlcmd [-S server] [-U login | -E] [-d database] [-N] [-C] [-b] [-l login time out]\n' +
            '              [-v name=value] (-Q "query" | -i file)\n' +
            'The password of a login is taken from SQLCMDPASSWORD.',
        );
        return process.exit(0);
      case '-P':
        return refuse(`'-P': not supported, since others can read a command line. Set SQLCMDPASSWORD.`);
      default:
        return refuse(`'${option}': this small sqlcmd does not know the option. Enter '-?' for help.`);
    }
  }
  if ((options.text === null) === (options.file === null)) refuse('one of -Q and -i is needed.');
  return options;
}

/** `$(name)`: from -v, else from the environment. */
function fillIn(text: string, variables: Map<string, string>): string {
  const fromEnvironment = new Map(
    Object.entries(env).map(([name, value]) => [name.toLowerCase(), value ?? '']),
  );
  return text.replace(/\$\(([\w-]+)\)/g, (_, name: string) => {
    const value = variables.get(name.toLowerCase()) ?? fromEnvironment.get(name.toLowerCase());
    return value ?? refuse(`'${name}' scripting variable not defined.`);
  });
}

/** Without a login it is the local user, whose key goes to his own server alone. */
function ownCredentials(local: boolean): LocalCredentials {
  if (!local) refuse('Windows authentication reaches the server of this computer only. Use -U.');
  return localCredentials(folderFrom(env));
}

const openSocket = (path: string): Promise<Socket> =>
  new Promise((resolve, reject) => {
    const socket = connect(path, () => resolve(socket)).once('error', reject);
  });

function open(options: Options): Promise<Connection> {
  const address = readAddress(options.server);
  const own = options.user === null ? ownCredentials(address.local) : null;
  const port = address.port ?? (address.local ? Number(env['MSSQL_TCP_PORT']) || 1433 : 1433);
  const connection = new Connection({
    server: address.host,
    authentication: {
      type: 'default',
      options: {
        userName: own?.user ?? options.user!,
        password: own?.password ?? env['SQLCMDPASSWORD'] ?? '',
      },
    },
    options: {
      ...(address.instance ? { instanceName: address.instance } : { port }),
      ...(own && { connector: () => openSocket(own.socket) }),
      database: options.database,
      encrypt: options.encrypt,
      trustServerCertificate: options.trust,
      connectTimeout: options.loginSeconds * 1000,
      requestTimeout: 0,
      appName: 'SQLCMD',
    },
  });
  return new Promise((resolve) => {
    connection.connect((error) => (error ? refuse(`Error: ${error.message}`) : resolve(connection)));
  });
}

const show = (value: unknown): string => {
  if (value === null || value === undefined) return 'NULL';
  if (typeof value === 'boolean') return value ? '1' : '0';
  if (value instanceof Date) return value.toISOString().replace('T', ' ').replace('Z', '');
  return Buffer.isBuffer(value) ? `0x${value.toString('hex')}` : String(value);
};

function print(columns: string[], rows: string[][]): void {
  const widths = columns.map((name, i) => Math.max(name.length, ...rows.map((row) => row[i]!.length)));
  const line = (cells: string[]): string =>
    cells
      .map((cell, i) => cell.padEnd(widths[i]!))
      .join(' ')
      .trimEnd();
  console.log([line(columns), line(widths.map((width) => '-'.repeat(width))), ...rows.map(line)].join('\n'));
}

/** Runs one batch; false when the server reported an error. */
function run(connection: Connection, text: string): Promise<boolean> {
  return new Promise((resolve) => {
    let columns: string[] = [];
    let rows: string[][] = [];
    let fine = true;
    const flush = (): void => {
      if (columns.length) print(columns, rows);
      columns = [];
      rows = [];
    };
    const onMessage = ({ message }: { message: string }): void => {
      flush();
      console.log(message);
    };
    const onError = (error: {
      number: number;
      class: number;
      state: number;
      lineNumber: number;
      message: string;
    }) => {
      flush();
      fine = false;
      console.log(
        `Msg ${error.number}, Level ${error.class}, State ${error.state}, Server ${hostname()}, Line ${error.lineNumber}\n${error.message}`,
      );
    };
    connection.on('infoMessage', onMessage);
    connection.on('errorMessage', onError);
    const request = new Request(text, (error) => {
      connection.removeListener('infoMessage', onMessage);
      connection.removeListener('errorMessage', onError);
      flush();
      if (error && fine) console.error(`Sqlcmd: Error: ${error.message}`);
      resolve(fine && !error);
    });
    request.on('columnMetadata', (found) => {
      flush();
      columns = Object.values(found).map((column) => column.colName);
    });
    request.on('row', (cells: { value: unknown }[]) => rows.push(cells.map((cell) => show(cell.value))));
    request.on('done', (count: number | undefined) => {
      flush();
      if (count !== undefined) console.log(`\n(${count} rows affected)`);
    });
    connection.execSqlBatch(request);
  });
}

const options = readOptions(process.argv.slice(2));
const script = fillIn(options.text ?? readFileSync(options.file!, 'utf8'), options.variables);
const connection = await open(options);
let fine = true;
for (const batch of script.split(/^\s*GO\s*$/im).filter((text) => text.trim())) {
  fine = await run(connection, batch);
  if (!fine && options.stopAtError) break;
}
connection.close();
process.exitCode = fine || !options.stopAtError ? 0 : 1;
