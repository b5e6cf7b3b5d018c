/** First script of every page: makes it a window of the desktop before the page's own code runs. */

import { afterThis } from './after-this.ts';
import { createBridge } from './bridge.ts';
import { cancelBrowserKeys } from './browser-keys.ts';
import { createClock } from './clock.ts';
import { copyToPrint, copyWhenReady } from './copy.ts';
import { guardKeyboard } from './keyboard.ts';
import { followPointer } from './pointer.ts';
import type { PageSide, Place, Surface } from './sides.ts';
import { createStorage } from './storage.ts';
import { shareWindowKeys } from './window-keys.ts';

const surface = (window.parent as Window & { desktop?: Surface }).desktop;
if (surface && window.parent !== window) join(surface);

function join(surface: Surface) {
  // The number of the load came with the address; the page shall see the address it was given.
  const address = new URL(location.href);
  const load = Number(address.searchParams.get('load'));
  history.replaceState(null, '', location.href.replace(/[?&]load=\d+$/, ''));

  const clock = createClock();
  const page: PageSide = {
    takeKeyboard: (restore) => keyboard.takeKeyboard(restore),
    type: (press) => keyboard.type(press),
    hear: (press) => keyboard.hear(press),
    shownChanged: () => void document.dispatchEvent(new Event('visibilitychange', { bubbles: true })),
    event: (name, data) => link?.event(name, data),
    answer: (request, failed, data) => link?.answer(request, failed, data),
    stored: (change) => void dispatchEvent(new StorageEvent('storage', change)),
    tick: clock.tick,
    copy: copyWhenReady,
  };
  const place = surface.join(window.frameElement, load, page);
  if (!place) return;

  const keyboard = guardKeyboard(place);
  followPointer(place);
  shareWindowKeys(place);
  cancelBrowserKeys();
  const tellLoaded = once(() => place.loaded());
  const link = place.bridge && createBridge(place.bridge, place, () => afterThis(tellLoaded));
  if (link) Object.defineProperty(window, 'morvaneWindow', { value: link.bridge, enumerable: true });
  addEventListener('load', () => (link ? setTimeout(tellLoaded, 1000) : tellLoaded()));
  standIn(place);
}

/** What the browser would answer for the whole surface, or do to it. */
function standIn(place: Place) {
  Object.defineProperty(window, 'localStorage', { value: createStorage(place) });
  Object.defineProperty(document, 'hidden', { get: () => !place.isShown() });
  Object.defineProperty(document, 'visibilityState', { get: () => (place.isShown() ? 'visible' : 'hidden') });
  window.alert = (message?: unknown) => place.alert(String(message ?? ''));
  window.print = () => place.print(copyToPrint());
}

function once(run: () => void): () => void {
  let done = false;
  return () => {
    if (!done) run();
    done = true;
  };
}
