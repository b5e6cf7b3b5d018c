/** Questions of the host above a window: message boxes, file dialogs, menus. They use the look of the pages. */

import type { FolderView, Panel, PanelAnswer } from '../protocol.ts';
import type { Bounds } from '../types.ts';

export interface PanelView {
  readonly element: HTMLElement;
  /** Does not darken its owner, and goes when the user turns away. */
  readonly light: boolean;
  place(owner: Bounds): void;
  takeKeyboard(): void;
  left(): void;
  showFolder(view: FolderView): void;
}

type Answer = (answer: PanelAnswer) => void;

/** In milliseconds. */
const READING_TIME = 3000;

export function createPanel(panel: Panel, pointer: { x: number; y: number }, answer: Answer): PanelView {
  switch (panel.kind) {
    case 'message':
      return messageBox(panel, answer);
    case 'file':
      return fileDialog(panel, answer);
    case 'menu':
      return menu(panel, { ...pointer }, answer);
  }
}

function messageBox(panel: Panel & { kind: 'message' }, answer: Answer): PanelView {
  const box = make('div', { className: 'dialog' });
  box.dataset.tone = panel.sign;
  const sign = make('span', { className: 'dialog__sign' }, icon(panel.sign));
  const title = make('h2', { className: 'dialog__title', textContent: panel.title, id: newId() });
  const text = make('p', { className: 'dialog__text', textContent: panel.message, id: newId() });
  if (panel.detail) text.append(make('span', { className: 'desktop-detail' }, ...detailOf(panel.detail)));
  const buttons = panel.buttons.map((name, index) => {
    const button = make('button', { type: 'button', className: 'btn', textContent: name });
    if (index === panel.defaultButton) button.classList.add('btn--primary');
    button.onclick = () => answer({ button: index });
    return button;
  });
  box.append(sign, title, text, make('div', { className: 'dialog__buttons' }, ...buttons));
  const element = frame(box, 'alertdialog', title.id);
  element.setAttribute('aria-describedby', text.id);
  const preferred = buttons[panel.defaultButton] ?? buttons[0];
  let lastEnter = performance.now();
  /** Impatient Enters would close it unread. */
  const isTooSoon = () => {
    const before = lastEnter;
    lastEnter = performance.now();
    return panel.isShownOnce && lastEnter - before < READING_TIME;
  };
  onKeys(element, {
    Escape: () => answer({ button: panel.cancelButton }),
    Enter: () =>
      isTooSoon() ||
      (document.activeElement instanceof HTMLButtonElement ? document.activeElement : preferred)?.click(),
    ArrowRight: () => step(buttons, -1),
    ArrowLeft: () => step(buttons, 1),
  });
  return { ...centred(element, box), takeKeyboard: () => focusIn(element, preferred) };
}

/** A line that is one code stands out from the rest: people copy it by hand. */
const detailOf = (detail: string): Node[] =>
  detail
    .split(/^([A-Z\d]+(?:-[A-Z\d]+)+)$/m)
    .map((part, index) =>
      index % 2 === 1
        ? make('strong', { className: 'code code--by-hand', textContent: part })
        : new Text(part),
    );

function fileDialog(panel: Panel & { kind: 'file' }, answer: Answer): PanelView {
  const title = make('h2', { className: 'dialog__title', textContent: panel.title, id: newId() });
  const path = make('input', {
    className: 'control code',
    name: 'path',
    value: panel.path,
    autocomplete: 'off',
  });
  path.dir = 'ltr';
  path.spellcheck = false;
  path.setAttribute('aria-label', panel.mode === 'save' ? 'حفظ باسم' : 'الملف');
  const list = make('div', { className: 'desktop-files__list' });
  list.setAttribute('role', 'listbox');
  list.setAttribute('aria-label', 'الملفات والمجلدات');
  const places = make('div', { className: 'desktop-files__places' });
  const note = make('p', { className: 'desktop-files__note' });
  note.setAttribute('role', 'status');
  const accept = make('button', {
    className: 'btn btn--primary',
    textContent: panel.mode === 'save' ? 'حفظ' : 'فتح',
  });
  const cancel = make('button', { type: 'button', className: 'btn', textContent: 'إلغاء' });
  cancel.onclick = () => answer(null);
  const form = make('form', { className: 'dialog desktop-files' });
  form.append(title, places, list, path, note, make('div', { className: 'dialog__buttons' }, cancel, accept));
  form.onsubmit = (event) => {
    event.preventDefault();
    answer({ choose: path.value });
  };
  path.oninput = () => answer({ look: path.value });
  const element = frame(form, 'dialog', title.id);
  element.dataset.dialog = panel.mode;
  answer({ look: path.value });
  onKeys(element, { Escape: () => answer(null) });

  const link = (name: string, sign: string, className: string, open: () => void) => {
    const button = make('button', { type: 'button', className, title: name });
    button.append(icon(sign), make('span', { className: 'cut', textContent: name }));
    button.onclick = open;
    return button;
  };
  const fileName = () => path.value.split(/[\\/]/).at(-1) ?? '';
  const go = (folder: string) => {
    const slash = folder.includes('\\') ? '\\' : '/';
    path.value = `${folder.replace(/[\\/]$/, '')}${slash}${panel.mode === 'save' ? fileName() : ''}`;
    answer({ look: path.value });
  };
  return {
    ...centred(element, form),
    takeKeyboard() {
      if (element.contains(document.activeElement)) return;
      path.focus();
      const name = path.value.length - fileName().length;
      const ending = fileName().lastIndexOf('.');
      path.setSelectionRange(name, ending > 0 ? name + ending : path.value.length);
    },
    showFolder(view) {
      note.textContent = view.note;
      if (view.path != null) path.value = view.path;
      const up = view.parent == null ? [] : [{ name: 'المجلد الأعلى', path: view.parent }];
      places.replaceChildren(
        ...[...up, ...view.places].map((place) => link(place.name, 'folder', 'btn', () => go(place.path))),
      );
      list.replaceChildren(
        ...view.entries.map((entry) => {
          const choose = () => {
            if (entry.folder) return go(entry.path);
            path.value = entry.path;
            answer({ look: path.value });
          };
          const option = link(entry.name, entry.folder ? 'folder' : 'file', 'option', choose);
          option.setAttribute('role', 'option');
          option.setAttribute('aria-selected', String(entry.path === path.value));
          if (!entry.folder) option.ondblclick = () => answer({ choose: entry.path });
          return option;
        }),
      );
    },
  };
}

function menu(panel: Panel & { kind: 'menu' }, pointer: { x: number; y: number }, answer: Answer): PanelView {
  const list = make('div', { className: 'menu' });
  const rows: HTMLButtonElement[] = [];
  let line = false;
  for (const [index, item] of panel.items.entries()) {
    if (item === 'line') {
      line = rows.length > 0;
      continue;
    }
    const row = make('button', {
      type: 'button',
      className: 'menu__row',
      textContent: item.text,
      disabled: !item.enabled,
    });
    row.setAttribute('role', 'menuitem');
    row.onclick = () => answer({ button: index });
    row.onpointermove = () => row.focus();
    list.append(make('div', { className: line ? 'menu__item menu__item--line' : 'menu__item' }, row));
    if (item.enabled) rows.push(row);
    line = false;
  }
  list.setAttribute('role', 'menu');
  const element = make('div', { className: 'desktop-panel desktop-panel--menu' }, list);
  element.tabIndex = -1;
  onKeys(element, {
    Escape: () => answer(null),
    ArrowDown: () => step(rows, 1),
    ArrowUp: () => step(rows, -1),
    Home: () => rows[0]?.focus(),
    End: () => rows.at(-1)?.focus(),
  });
  return {
    element,
    light: true,
    place() {
      const { offsetWidth: width, offsetHeight: height } = list;
      // In a right-to-left program a menu opens to the left of the pointer.
      element.style.left = `${Math.max(4, pointer.x - width)}px`;
      element.style.top = `${Math.max(4, Math.min(pointer.y, innerHeight - height - 4))}px`;
    },
    takeKeyboard: () => focusIn(element, element),
    left: () => answer(null),
    showFolder() {},
  };
}

// ---- Pieces

function frame(box: HTMLElement, role: string, label: string): HTMLElement {
  const element = make('div', { className: 'desktop-panel' }, box);
  element.tabIndex = -1; // a click on its text keeps the keyboard in it
  element.setAttribute('role', role);
  element.setAttribute('aria-modal', 'true');
  element.setAttribute('aria-labelledby', label);
  element.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') turnRound(event, element);
  });
  return element;
}

function centred(element: HTMLElement, box: HTMLElement) {
  return {
    element,
    light: false,
    place(owner: Bounds) {
      const middle = (start: number, room: number, size: number, all: number) =>
        Math.round(Math.max(8, Math.min(start + (room - size) / 2, all - size - 8)));
      element.style.left = `${middle(owner.x, owner.width, box.offsetWidth, innerWidth)}px`;
      element.style.top = `${middle(owner.y, owner.height, box.offsetHeight, innerHeight)}px`;
    },
    left() {},
    showFolder(_view: FolderView) {},
  };
}

function onKeys(element: HTMLElement, keys: Record<string, () => void>) {
  element.addEventListener('keydown', (event) => {
    const run = keys[event.key];
    // A key held down since before the question came is no answer to it.
    if (event.repeat && (event.key === 'Enter' || event.key === 'Escape')) return event.preventDefault();
    if (!run || (event.target instanceof HTMLInputElement && event.key.startsWith('Arrow'))) return;
    event.preventDefault();
    run();
  });
}

function turnRound(event: KeyboardEvent, element: HTMLElement) {
  const stops = [...element.querySelectorAll<HTMLElement>('input, button:enabled')];
  const end = event.shiftKey ? stops[0] : stops.at(-1);
  if (document.activeElement !== end && document.activeElement !== element) return;
  event.preventDefault();
  (event.shiftKey ? stops.at(-1) : stops[0])?.focus();
}

function step(buttons: HTMLButtonElement[], by: 1 | -1) {
  const now = buttons.indexOf(document.activeElement as HTMLButtonElement);
  const next = now < 0 && by < 0 ? buttons.length - 1 : (now + by + buttons.length) % buttons.length;
  buttons[next]?.focus();
}

function focusIn(element: HTMLElement, preferred: HTMLElement | undefined) {
  if (!element.contains(document.activeElement)) preferred?.focus();
}

function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]>,
  ...children: Node[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

function icon(name: string): HTMLElement {
  const element = make('span', { className: `icon icon--${name}` });
  element.setAttribute('aria-hidden', 'true');
  return element;
}

let lastId = 0;
const newId = () => `desktop-${++lastId}`;
