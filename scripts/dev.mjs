/** npm run dev: as npm start, but pages load again when they change, and the host starts again when it does. */

import { spawn } from 'node:child_process';
import { build, hostOptions, hostPrograms, pagesOptions, surfaceOptions } from './build.mjs';
import { command, inProject, root } from './common.mjs';
import { installBrowser, installPackages, noBrowser } from './install.mjs';

await command(async () => {
  await installPackages();
  await build();
  if (!(await installBrowser())) console.error(noBrowser);

  const pages = await servePages();
  const restart = keepHostRunning({ ...process.env, MORVANE_PAGES: pages });
  await watchHost(restart);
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
  const plugins = [
    {
      name: 'restart',
      setup: ({ onEnd }) => onEnd(({ errors }) => void (errors.length === 0 && restart())),
    },
  ];
  const programs = { ...hostOptions, entryPoints: hostPrograms(), outdir: 'build' };
  for (const options of [programs, surfaceOptions()]) {
    const context = await esbuild.context({ ...options, plugins });
    await context.watch();
  }
}

/** Answers the way to start the host again. Changes that come together cost one start. */
function keepHostRunning(env) {
  let host;
  let timer;
  const start = () => {
    host = spawn(process.execPath, [inProject('build/host.js')], { cwd: root, env, stdio: 'inherit' });
    host.on('exit', (code, signal) => {
      if (host.isReplaced) start();
      else process.exit(code ?? (signal ? 1 : 0));
    });
  };
  return () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (!host) return start();
      host.isReplaced = true;
      host.kill();
    }, 200);
  };
}
