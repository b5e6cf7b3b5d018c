/**
 * A page in a browser that only answers questions. What playwright notes of every message from the host takes longer
 * than the message itself when it is large, and would count as the program's time.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { findBrowser } from '../platform/desktop/browser.ts';

interface UnwatchedPage {
  /** Runs a function that uses nothing but its argument. */
  evaluate<Argument, Result>(
    run: (argument: Argument) => Result | Promise<Result>,
    argument: Argument,
  ): Promise<Result>;
  close(): Promise<void>;
}

export async function openUnwatchedPage(address: string): Promise<UnwatchedPage> {
  const folder = mkdtempSync(join(tmpdir(), 'unwatched-'));
  const options = ['--headless=new', '--no-sandbox', '--remote-debugging-port=0', '--window-size=1366,768'];
  const browser = spawn(findBrowser()!, [...options, `--user-data-dir=${folder}`, address]);
  process.once('exit', () => browser.kill());
  const end = async () => {
    if (browser.exitCode === null && browser.signalCode === null) {
      browser.kill();
      await once(browser, 'exit');
    }
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  };
  const socket = await connect(browser.stderr).catch(async (error: unknown) => {
    await end();
    throw error;
  });
  let asked = 0;
  const ask = async (expression: string) => {
    const answer = once(socket, 'message');
    const params = { expression, awaitPromise: true, returnByValue: true };
    socket.send(JSON.stringify({ id: (asked += 1), method: 'Runtime.evaluate', params }));
    return String(((await answer) as [Buffer])[0]);
  };
  // On a busy machine the browser answers before it has begun with the page, for an empty one of its own.
  while (!(await ask('location.protocol + document.readyState')).includes('http:complete'))
    await setTimeout(20);
  return {
    async evaluate(run, argument) {
      const text = await ask(`(${String(run)})(${JSON.stringify(argument)})`);
      const { result } = JSON.parse(text) as {
        result?: { result: { value: never }; exceptionDetails?: object };
      };
      if (!result || result.exceptionDetails) throw new Error(text);
      return result.result.value;
    },
    async close() {
      socket.send(JSON.stringify({ id: 0, method: 'Browser.close' }));
      await once(browser, 'exit');
      await end();
    },
  };
}

/** The browser names the port on which it answers. */
async function connect(output: Readable): Promise<WebSocket> {
  let port: string | undefined;
  for await (const line of createInterface(output)) {
    port = /^DevTools listening on ws:\/\/[^:]+:(\d+)/.exec(line)?.[1];
    if (port) break;
  }
  output.resume();
  const answer = await fetch(`http://127.0.0.1:${port}/json`);
  const targets = (await answer.json()) as { type: string; webSocketDebuggerUrl: string }[];
  const socket = new WebSocket(targets.find(({ type }) => type === 'page')!.webSocketDebuggerUrl);
  await once(socket, 'open');
  return socket;
}
