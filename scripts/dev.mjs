/** npm run dev: as npm start, but pages load again when they change, and the host starts again when it does. */

import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { createServer as createNetServer } from 'node:net';
import { hostOptions, hostPrograms, pagesOptions, surfaceOptions } from './build.mjs';
import { command, inProject, root } from './common.mjs';
import { installBrowser, installPackages } from './install.mjs';
import { environment } from './program.mjs';

await command(async () => {
  await installPackages();
  const host = keepHostRunning({
    ...environment,
    MORVANE_PAGES: await servePages(),
    MORVANE_DEVELOPMENT_ADDRESS: `${await findFreePort()}/${randomBytes(32).toString('base64url')}`,
  });
  await buildWithEachChange(async () => {
    const missing = await installBrowser();
    if (missing) console.error(missing);
    host.restart();
  });
});

/** The desktop fetches the pages from here, and passes them on through its own address. */
async function servePages() {
  const { createServer } = await import('vite');
  const server = await createServer({ ...pagesOptions, server: { host: '127.0.0.1', port: 0 } });
  await server.listen();
  return `http://127.0.0.1:${server.httpServer.address().port}`;
}

/** The host keeps its address, so that an open page finds the next one. */
function findFreePort() {
  return new Promise((resolve, reject) => {
    const server = createNetServer().once('error', reject);
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address();
      server.close(() => resolve(port));
    });
  });
}

/** `isBuilt` is called whenever all programs stand. A mistake is shown, and the next change tried. */
async function buildWithEachChange(isBuilt) {
  const esbuild = await import('esbuild');
  const programs = { ...hostOptions, entryPoints: hostPrograms(), outdir: 'build' };
  const missing = new Set([programs, surfaceOptions()]);
  for (const options of [...missing]) {
    const onChange = ({ errors }) => {
      if (errors.length > 0) missing.add(options);
      else missing.delete(options);
      if (missing.size === 0) return isBuilt();
    };
    const plugins = [{ name: 'restart', setup: ({ onEnd }) => onEnd(onChange) }];
    const context = await esbuild.context({ ...options, plugins });
    await context.watch();
  }
}

/** Changes that come together cost one start. A host that fails waits for the next change; one that was closed ends all. */
function keepHostRunning(env) {
  let host = null;
  let timer;
  const start = () => {
    const started = spawn(process.execPath, [inProject('build/host.js')], {
      cwd: root,
      env,
      stdio: 'inherit',
    });
    host = started;
    started.on('exit', (code) => {
      if (host !== started) return;
      if (code === 0) process.exit();
      host = null;
      console.error('The program has ended with an error. It starts again with the next change.');
    });
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => (host ? host.kill(signal) : process.exit()));
  }
  return {
    restart() {
      clearTimeout(timer);
      timer = setTimeout(() => {
        const last = host;
        host = null;
        if (!last) return start();
        last.on('exit', start);
        last.kill();
      }, 200);
    },
  };
}
