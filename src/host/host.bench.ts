/** The program as users meet it: from the start to the first window, and from a click to the window on the screen. */
import { startProgram, type TestProgram } from '../../tests/program.ts';

const RUNS = 5;

export default async function bench(row: (name: string, value: string, budget: string) => void) {
  // The first start sets the server up.
  const prepared = await startProgram();
  await prepared.window('open-database');
  const { userData } = prepared;
  const starts: number[] = [];
  let program: TestProgram | undefined;
  for (let run = 0; run < RUNS; run += 1) {
    await program?.close();
    const start = performance.now();
    program = await startProgram({ userData });
    await program.window('open-database');
    starts.push(performance.now() - start);
  }
  const { surface } = program!;

  const open = async (route: string, request: string): Promise<number> => {
    const time = await surface.evaluate(openAndWait, [route, request] as const);
    const frame = await (await surface.$(`iframe[data-route="${route}"]`))!.contentFrame();
    await frame!.evaluate('morvaneWindow.close()');
    await surface.waitForSelector(`iframe[data-route="${route}"]:not([data-hidden])`, { state: 'detached' });
    await surface.waitForTimeout(600);
    return time;
  };
  const several = async (route: string, request: string) => {
    const times: number[] = [];
    for (let run = 0; run < RUNS; run += 1) times.push(await open(route, request));
    return times;
  };
  const first = await open('quit-confirm', 'openQuitConfirmWindow');
  row('start to the first window, SQL Server connected', show(median(starts)), '1500 ms');
  row('request to visible window, first of a run', show(first), '500 ms');
  row(
    'request to visible window',
    show(median(await several('quit-confirm', 'openQuitConfirmWindow'))),
    '150 ms',
  );
  row(
    'prepared window to visible',
    show(median(await several('open-database', 'openDatabaseWindow'))),
    '50 ms',
  );
  await program!.close();
  await prepared.close();
}

/** Runs in the surface: asks as the main window, and ends with the picture that shows the window. */
async function openAndWait([route, request]: readonly [string, string]): Promise<number> {
  const main = document.querySelector<HTMLIFrameElement>('iframe[data-route="main"]')!.contentWindow!;
  const start = performance.now();
  void (main as unknown as { morvaneWindow: Record<string, () => unknown> }).morvaneWindow[request]!();
  do await new Promise(requestAnimationFrame);
  while (!document.querySelector(`iframe[data-route="${route}"]:not([data-hidden])`));
  return performance.now() - start;
}

const median = (times: number[]): number => times.sort((left, right) => left - right)[times.length >> 1]!;
const show = (time: number): string => `${time.toFixed(0)} ms`;
