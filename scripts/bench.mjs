/** npm run bench: runs every `*.bench.ts` and prints one table. `npm run bench -- translation` runs some of them. */

import { fork } from 'node:child_process';
import { dirname, join } from 'node:path';
import { readFileSync, readdirSync, rmSync } from 'node:fs';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build, hostOptions } from './build.mjs';
import { Refusal, command, inProject } from './common.mjs';
import { installBrowser, installPackages } from './install.mjs';

// Measures each bench file in a child process and gathers the results in one table. The script
// plays both parts: started by fork it has `process.send` and measures the one path it was given;
// otherwise it installs, builds and starts a child for one file after the other. A child reports
// all its rows in a single message, and one that ends without it counts as failed. Failures are
// raised after the table, so that the other results are still shown.
await command(async () => {
  if (process.send) return measure(process.argv[2]);
  const words = process.argv.slice(2);
  await installPackages();
  await build();
  await installBrowser();

  const rows = [];
  const failed = [];
  for (const path of benches(words)) {
    console.log(path);
    const measured = await measureApart(path);
    if (measured) rows.push(...measured);
    else failed.push(path);
  }
  printTable([['', 'measured', 'budget'], ...rows]);
  if (failed.length > 0) throw new Refusal(`Failed: ${failed.join(', ')}.`);
});

/** In a process and with servers of its own: what one leaves behind doesn't slow down the next. */
function measureApart(path) {
  return new Promise((done) => {
    let rows;
    // The promise is settled at the exit, not at the message, so the next child starts when this
    // one is gone. Without a message `rows` is still undefined, which the caller takes as a
    // failure.
    fork(fileURLToPath(import.meta.url), [path])
      .on('message', (measured) => (rows = measured))
      .on('exit', () => done(rows));
  });
}

async function measure(path) {
  const rows = [];
  const { default: bench } = await load(path);
  await bench((name, value, budget = '') => rows.push([name, value, budget]));
  // Exits once the message is sent, since exiting at once could lose it. Servers or timers that a
  // bench left open would otherwise keep the process alive.
  process.send(rows, () => process.exit(0));
}

/**
 * One matching word is enough, anywhere in the path, and no words select every bench.
 */
function benches(words) {
  return ['src', 'platform']
    .flatMap((folder) =>
      readdirSync(inProject(folder), { recursive: true }).map((path) => join(folder, path)),
    )
    .filter(
      (path) =>
        path.endsWith('.bench.ts') && (words.length === 0 || words.some((word) => path.includes(word))),
    )
    .sort();
}

/** Bundled, since code that runs from single modules is slower than the program; files are found as from the sources. */
async function load(path) {
  const esbuild = await import('esbuild');
  const outfile = inProject('build', `bench-${process.pid}.js`);
  const addresses = (file) => ({
    'import.meta.url': pathToFileURL(file).href,
    'import.meta.dirname': dirname(file),
  });
  // In the bundle `import.meta.url` would be the address of the bundle. Each source gets its own
  // address written in as text before it is joined with the others.
  const keepAddress = {
    name: 'keep-address',
    setup: ({ onLoad }) =>
      onLoad({ filter: /\.ts$/ }, ({ path: file }) => {
        let contents = readFileSync(file, 'utf8');
        for (const [name, value] of Object.entries(addresses(file))) {
          // JSON.stringify adds the quotes and escapes the backslashes of Windows paths.
          contents = contents.replaceAll(name, JSON.stringify(value));
        }
        return { contents, loader: 'ts' };
      }),
  };
  // One file with its source map inside, so that removing it below leaves nothing behind.
  await esbuild.build({
    ...hostOptions,
    splitting: false,
    entryPoints: [path],
    outfile,
    sourcemap: 'inline',
    plugins: [keepAddress],
  });
  try {
    return await import(`${pathToFileURL(outfile)}?${path}`);
  } finally {
    rmSync(outfile);
  }
}

function printTable(rows) {
  // Cells must be strings, headings included, as their lengths set the widths.
  const widths = [0, 1, 2].map((column) => Math.max(...rows.map((row) => row[column].length)));
  console.log();
  for (const [name, value, budget] of rows) {
    console.log(
      `${name.padEnd(widths[0])}  ${value.padStart(widths[1])}  ${budget.padStart(widths[2])}`.trimEnd(),
    );
  }
}
