/** npm run dev: as npm start, but pages load again when they change, and the host starts again when it does. */

import { spawn } from 'node:child_process';
import { build, hostOptions, hostPrograms, pagesOptions, surfaceOptions } from './build.mjs';
import { command, inProject, root } from './common.mjs';
import { installBrowser, installPackages } from './install.mjs';
import { environment } from './program.mjs';

await command(async () => {
  await installPackages();
  await build();
  const missing = await installBrowser();
  if (missing) console.error(missing);

  const pages = await servePages();
  await watchHost(keepHostRunning({ ...environment, MORVANE_PAGES: pages }));
});

/** The desktop fetches the pages from here, and passes them on through its own address. */
async function servePages() {
  const { createServer } = await import('vite');
  const server = await createServer({ ...pagesOptions, server: { host: '127.0.0.1', port: 0 } });
  await server.listen();
  return `http://127.0.0.1:${server.httpServer.address().port}`;
}

async function watchHost(restart) {
  const esbuild = await import('esbuild');
  const programs = { ...hostOptions, entryPoints: hostPrograms(), outdir: 'build' };
  for (const options of [programs, surfaceOptions()]) {
    let isFirst = true;
    const onChange = ({ errors }) => {
      if (!isFirst && errors.length === 0) restart();
      isFirst = false;
    };
    const plugins = [{ name: 'restart', setup: ({ onEnd }) => onEnd(onChange) }];
    const context = await esbuild.context({ ...options, plugins });
    await context.watch();
  }
}

/** Answers the way to start the host again. Changes that come together cost one start. */
function keepHostRunning(env) {
  let host;
  let timer;
  let isReplaced = false;
  const start = () => {
    host = spawn(process.execPath, [inProject('build/host.js')], { cwd: root, env, stdio: 'inherit' });
    host.on('exit', (code) => {
      if (!isReplaced) process.exit(code ?? 1);
      isReplaced = false;
      start();
    });
  };
  start();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => host.kill(signal));
  return () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      isReplaced = true;
      host.kill();
    }, 200);
  };
}
