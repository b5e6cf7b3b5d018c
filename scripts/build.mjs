/** Builds the host's programs and the pages into build/, each only when one of its files has changed. */

import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Refusal, explain, inProject, isStarted, root, run } from './common.mjs';

/** Every `*.worker.ts` of the host becomes build/<name>.worker.js as well. */
const programs = {
  host: 'src/host/main.ts',
  sqlserver: 'platform/sqlserver/main.ts',
  sqlcmd: 'platform/sqlserver/sqlcmd.ts',
  browser: 'platform/desktop/browser.ts',
};

const always = ['scripts/build.mjs', 'package.json', 'package-lock.json'];
const parts = [
  { name: 'programs', inputs: ['platform', 'src'], without: 'src/ui', build: buildPrograms },
  { name: 'pages', inputs: ['src/ui', 'src/contract', 'src/shared'], build: buildPages },
];

const isChanged = (part) => readNote(part) !== fingerprint(part);
const noteOf = (part) => inProject('build', `.${part.name}`);
const readNote = (part) => (existsSync(noteOf(part)) ? readFileSync(noteOf(part), 'utf8') : '');

/** Building happens in a process of its own: the program that starts afterwards shares nothing with the tools. */
export async function build() {
  if (!parts.some(isChanged)) return;
  // Tests run under another one, for which React's slow development code would be built, and kept for the users.
  const env = { ...process.env, NODE_ENV: 'production' };
  const { code } = await run(process.execPath, [inProject('scripts/build.mjs')], { env });
  if (code !== 0) throw new Refusal('The program could not be built: the reason stands above.');
}

async function buildChanged() {
  mkdirSync(inProject('build'), { recursive: true });
  await Promise.all(
    parts.filter(isChanged).map(async (part) => {
      const before = fingerprint(part);
      const start = performance.now();
      await part.build();
      writeFileSync(noteOf(part), before);
      console.log(`Built the ${part.name} in ${((performance.now() - start) / 1000).toFixed(1)} s.`);
    }),
  );
}

function fingerprint({ inputs, without }) {
  const hash = createHash('sha1');
  for (const path of [...always, ...inputs.flatMap((folder) => sources(folder, without))]) {
    const { mtimeMs, size } = statSync(inProject(path));
    hash.update(`${path} ${mtimeMs} ${size}\n`);
  }
  return hash.digest('hex');
}

export function sources(folder, without) {
  if (!existsSync(inProject(folder)) || folder === without) return [];
  return readdirSync(inProject(folder), { withFileTypes: true }).flatMap((entry) => {
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) return sources(path, without);
    return /\.(test|bench)\.tsx?$|\.md$/.test(entry.name) ? [] : [path];
  });
}

/**
 * Packages are bundled, since a few large files load faster than a thousand small ones, except the external ones.
 * What is only needed later stands in files of its own: that saves 60 ms at each start.
 */
export const hostOptions = {
  absWorkingDir: root,
  bundle: true,
  splitting: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  sourcemap: 'linked',
  legalComments: 'none',
  external: ['better-sqlite3', 'msnodesqlv8', 'playwright-core', 'esbuild', 'vite', '@hyzyla/pdfium'],
  banner: {
    js: "import { createRequire as requireFrom } from 'node:module';\nconst require = requireFrom(import.meta.url);",
  },
  logLevel: 'warning',
  logOverride: { 'empty-import-meta': 'silent' },
};

export function hostPrograms() {
  const workers = sources('src', 'src/ui')
    .concat(sources('platform'))
    .filter((path) => path.endsWith('.worker.ts'));
  return Object.fromEntries([
    ...Object.entries(programs).filter(([, path]) => existsSync(inProject(path))),
    ...workers.map((path) => [basename(path, '.ts'), path]),
  ]);
}

/** The desktop's own scripts in the browser. */
export function surfaceOptions() {
  const folder = inProject('platform/desktop/surface');
  const options = JSON.parse(readFileSync(join(folder, 'build.json'), 'utf8'));
  return {
    ...options,
    entryPoints: options.entryPoints.filter((path) => existsSync(join(folder, path))),
    absWorkingDir: folder,
    outdir: inProject('build/surface'),
    logLevel: 'warning',
  };
}

async function buildPrograms() {
  const esbuild = await import('esbuild');
  removeOldParts();
  await Promise.all([
    esbuild.build({ ...hostOptions, entryPoints: hostPrograms(), outdir: 'build' }),
    esbuild.build(surfaceOptions()),
  ]);
}

/** The shared parts of earlier builds. A program that has just started may still load some. */
function removeOldParts() {
  const anHourAgo = Date.now() - 60 * 60 * 1000;
  for (const name of readdirSync(inProject('build'))) {
    const path = inProject('build', name);
    if (/-[A-Z0-9]{8}\.js/.test(name) && statSync(path).mtimeMs < anHourAgo) rmSync(path, { force: true });
  }
}

export const pagesOptions = {
  configFile: false,
  root: inProject('src/ui'),
  base: '/',
  logLevel: 'warn',
  esbuild: { jsx: 'automatic' },
};

/** Built beside the old pages and moved in their place, so that a running program never meets half of them. */
async function buildPages() {
  if (!existsSync(inProject('src/ui/index.html'))) return;
  const { build: buildWithVite } = await import('vite');
  const fresh = inProject('build', `pages-${process.pid}`);
  await buildWithVite({
    ...pagesOptions,
    build: {
      outDir: fresh,
      emptyOutDir: true,
      target: 'chrome117',
      assetsInlineLimit: 0, // The pages' security rules refuse fonts inside a style sheet.
      chunkSizeWarningLimit: 10_000,
    },
  });
  const pages = inProject('build/pages');
  rmSync(pages, { recursive: true, force: true, maxRetries: 10 });
  try {
    await moveFolder(fresh, pages);
  } catch (error) {
    // The program was started twice, and the other build has just put its pages there.
    rmSync(fresh, { recursive: true, force: true, maxRetries: 10 });
    if (!existsSync(pages)) throw error;
  }
}

/** Windows moves no folder of which a file is open, and virus scanners open new files for a moment. */
async function moveFolder(from, to) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (process.platform !== 'win32' || existsSync(to) || attempt === 50) throw error;
      await wait(100);
    }
  }
}

if (isStarted(import.meta.url)) {
  await buildChanged().catch((error) => {
    const isReported = Array.isArray(error.errors);
    const isInPage = 'watchFiles' in error;
    if (!isReported) console.error(isInPage ? error.message : explain(error));
    process.exit(1);
  });
}
