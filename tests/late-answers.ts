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
      let number = Number(first);
      for (let line = 0; line < lines.length; line += 1) {
        const command = JSON.parse(lines[line]!) as Command;
        const texts = withData(command) ? [lines[line]!, lines[++line]!] : [lines[line]!];
        const own = number++;
        const late = command.do === 'answer' ? lateness() : 0;
        // What comes late was seen by nobody before: it takes the number of what has come last.
        const send = () => page.send([(last = Math.max(last, own)), ...texts].join('\n'));
        if (late > 0) setTimeout(send, late);
        else send();
      }
    });
  });
}
