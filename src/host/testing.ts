/** For tests: the desktop's own windows without a browser, and a main window as after the start. */
import { createModel } from '../../platform/desktop/model.ts';
import type { Desktop, DesktopWindow, MessageBox } from '../../platform/desktop/types.ts';
import { createWindow, showMainWindowForStartup } from './main-window.ts';
import { setDesktop, state } from './state.ts';

export interface TestDesktop {
  desktop: Desktop;
  main: DesktopWindow;
  /** What the program asked in message boxes. */
  questions: MessageBox[];
  /** Buttons that the user will choose, the first for the first question. */
  choices: number[];
  /** What pages were sent. */
  sent: { window: number; event: string; payload: unknown }[];
  /** What the window's page was given with its address. */
  address(window: DesktopWindow): Record<string, string>;
  click(window: DesktopWindow): void;
  /** The page listens to events from now on, but has not reported that it is ready. */
  load(window: DesktopWindow): void;
  resize(width: number, height: number): void;
}

export function startTestDesktop(options: Partial<Desktop> = {}): TestDesktop {
  const questions: MessageBox[] = [];
  const choices: number[] = [];
  const sent: TestDesktop['sent'] = [];
  const pages = new Map<number, { page: number; address: string }>();
  let commands = 0;
  const model = createModel({
    tell(command, data) {
      if (command.do === 'load') pages.set(command.window, command);
      if (command.do === 'event') {
        sent.push({
          window: command.window,
          event: command.event,
          payload: data ? JSON.parse(data) : undefined,
        });
      }
      return (commands += 1);
    },
    documentAddress: () => '',
    printToPdf: () => Promise.resolve(new Uint8Array()),
    allClosed: () => undefined,
  });
  const desktop: Desktop = {
    likeWindows: true,
    packaged: false,
    shown: true,
    folders: { userData: '', documents: '', downloads: '' },
    get windows() {
      return model.windows;
    },
    get focusedWindow() {
      return model.focusedWindow;
    },
    open: (given) => model.open(given),
    workArea: () => model.area,
    message(box) {
      questions.push(box);
      return Promise.resolve(choices.shift() ?? box.cancelButton ?? 0);
    },
    saveFile: () => Promise.resolve(null),
    openFile: () => Promise.resolve(null),
    menu: () => undefined,
    openPath: () => Promise.resolve(),
    openAddress: () => Promise.resolve(),
    quit: () => undefined,
    updater: null,
    on: () => () => undefined,
    ...options,
  };
  setDesktop(desktop);
  model.setArea(1920, 1040);
  void createWindow();
  showMainWindowForStartup();
  const main = state.mainWindow!;
  const load = (window: DesktopWindow) => model.pageLoaded(window.id, pages.get(window.id)?.page ?? 0);
  load(main);
  return {
    desktop,
    main,
    questions,
    choices,
    sent,
    address: (window) => Object.fromEntries(new URLSearchParams(pages.get(window.id)?.address.split('?')[1])),
    click: (window) => model.userFocused(window.id, Infinity),
    load,
    resize: (width, height) => void model.setArea(width, height),
  };
}
