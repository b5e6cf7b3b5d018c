/** Lets what the host answers to pages come late, as from a server far away. Windows and the keyboard don't wait for it. */
import type { Page, WebSocketRoute } from 'playwright-core';
import { withData, type Command } from '../platform/desktop/protocol.ts';

/** `lateness` is asked for each answer, in milliseconds. */
export async function answerLate(surface: Page, lateness: () => number): Promise<void> {
  await surface.routeWebSocket(/desktop\/channel/, (page: WebSocketRoute) => {
    const host = page.connectToServer();
    let last = 0;
    host.onMessage((message) => {
      const [first, ...lines] = String(message).split('\n');
      last = Number(first) - 1;
      const atOnce: string[][] = [];
      for (let line = 0; line < lines.length; line += 1) {
        const command = JSON.parse(lines[line]!) as Command;
        const texts = withData(command) ? [lines[line]!, lines[++line]!] : [lines[line]!];
        last += 1;
        const late = command.do === 'answer' ? lateness() : 0;
        // It takes the number of what has come last.
        if (late > 0) setTimeout(() => page.send([last, ...texts].join('\n')), late);
        else atOnce.push(texts);
      }
      // The others stay together: no key comes between a message and the keyboard that it takes.
      if (atOnce.length > 0) page.send([last - atOnce.length + 1, ...atOnce.flat()].join('\n'));
    });
  });
}
