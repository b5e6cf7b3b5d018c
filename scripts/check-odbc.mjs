/**
 * npm run check:odbc: the tests of the services over ODBC, by which the program reaches SQL Server on Windows. On Linux its
 * driver works with FreeTDS, against the local server. Words choose among the tests, as with `npm test`.
 */

import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { Refusal, command, inProject, root, run } from './common.mjs';
import {
  arePackagesMissing,
  installSystemPackages,
  readJson,
  windowsDriver,
  windowsDriverInterface,
} from './install.mjs';

const subjects = [
  'schema',
  'data',
  'settings',
  'masters',
  'documents',
  'accounting',
  'inventory',
  'company',
  'maintenance',
];

const notOverFreeTds = [
  // These try the other driver: how it loses a connection.
  'when the server goes away every request says so',
  'a server that was unplugged is given up soon',
  'a server that hangs on a COMMIT may have saved',
  'a connection that died alone is told as lost',
  // It reads a FLOAT with six decimals.
  'the stock of a day, with what it carries',
  'decimals that an older backup holds as numbers',
];

const place = join(process.env.XDG_CACHE_HOME ?? join(homedir(), '.cache'), 'morvane', 'odbc');
const project = join(place, 'project');
const settings = join(place, 'settings');

await command(async () => {
  if (process.platform !== 'linux') throw new Refusal('This is for Linux: on Windows every start uses ODBC.');
  const driver = await findDriver();
  const node = await findNode();
  copyProject();
  const env = {
    ...process.env,
    PATH: `${dirname(node.program)}${delimiter}${process.env.PATH}`,
    ...(node.headers && { npm_config_nodedir: node.headers }),
  };
  await installProject(env);
  mkdirSync(settings, { recursive: true });
  writeFileSync(join(settings, 'odbcinst.ini'), `[FreeTDS]\nDriver=${driver}\n`);
  const words = process.argv.slice(2);
  const { code } = await run(
    node.program,
    [
      'node_modules/vitest/vitest.mjs',
      'run',
      '--project=parts',
      '--testTimeout=300000', // each parameter takes this driver longer
      ...(words.length ? words : subjects.map((name) => `src/${name}/`)),
      `--testNamePattern=^(?!.*(${notOverFreeTds.join('|')}))`,
    ],
    {
      cwd: project,
      env: {
        ...env,
        MORVANE_ODBC: '1',
        MORVANE_SQLSERVER_ODBC_DRIVER: 'FreeTDS',
        MSSQL_WITHOUT_ZONES: '1',
        ODBCSYSINI: settings,
        TDSVER: '7.4',
        UV_THREADPOOL_SIZE: '32',
      },
    },
  );
  if (code !== 0) throw new Refusal('Failed over ODBC.');
});

async function findDriver() {
  const find = () =>
    readdirSync('/usr/lib', { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => join('/usr/lib', name, 'odbc', 'libtdsodbc.so'))
      .find((path) => existsSync(path));
  if (!find()) await installSystemPackages(['unixodbc', 'tdsodbc']);
  return find();
}

/** The package of the driver wants a newer Node.js than the program itself does on Linux. */
async function findNode() {
  if (Number(process.versions.napi) >= windowsDriverInterface) return { program: process.execPath };
  const folder = join(place, 'node');
  const name = `node-linux-${process.arch}`;
  const found = join(folder, 'node_modules', name);
  if (!existsSync(found)) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'package.json'), '{ "private": true }');
    await npm(['install', `${name}@22`], { cwd: folder });
  }
  return { program: join(found, 'bin', 'node'), headers: found };
}

/** Apart from the project, whose packages are compiled for its own Node.js. */
function copyProject() {
  const kept = ['node_modules', 'build', '.git'];
  mkdirSync(project, { recursive: true });
  for (const name of readdirSync(project))
    if (!kept.includes(name)) rmSync(join(project, name), { recursive: true });
  for (const name of readdirSync(root)) {
    if (!kept.includes(name)) cpSync(inProject(name), join(project, name), { recursive: true });
  }
}

async function installProject(env) {
  const installed = readJson(join(project, 'node_modules/.package-lock.json'));
  if (!arePackagesMissing(readJson('package-lock.json'), installed)) return;
  await npm(['ci', '--include=dev'], { cwd: project, env });
  await npm(['install', '--no-save', '--ignore-scripts', windowsDriver], { cwd: project, env });
}

async function npm(args, options) {
  const { code, output } = await run('npm', [...args, '--no-audit', '--no-fund'], {
    quiet: true,
    ...options,
  });
  if (code !== 0) throw new Refusal(output.trim());
}
