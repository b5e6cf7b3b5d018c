/** What stands in the lower corners of the surface: minimised windows, and what a test would have opened. */

export function createStrip(restore: (window: number) => void) {
  const strip = make('div', 'dock desktop-strip');
  strip.setAttribute('role', 'group');
  strip.setAttribute('aria-label', 'النوافذ المصغرة');
  strip.hidden = true;
  return {
    strip,
    showStrip(windows: { id: number; title: string }[]) {
      strip.hidden = windows.length === 0;
      strip.replaceChildren(
        ...windows.map(({ id, title }) => {
          const sign = make('span', 'icon icon--restore');
          sign.setAttribute('aria-hidden', 'true');
          const button = make('button', 'dock__window');
          button.append(sign, make('span', 'cut', title));
          button.title = title;
          button.tabIndex = -1;
          button.onclick = () => restore(id);
          return button;
        }),
      );
    },
  };
}

export function createNotices() {
  const notices = make('div', 'toasts desktop-notices');
  return {
    notices,
    showOpened(what: string) {
      const notice = make('div', 'toast', what);
      notice.setAttribute('role', 'status');
      notice.dataset.opened = what;
      notices.append(notice);
    },
  };
}

function make<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, text = '') {
  return Object.assign(document.createElement(tag), { className, textContent: text });
}
