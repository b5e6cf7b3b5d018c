/** Keys typed while a window opens: they wait for it, and it gets them as if it had stood there already. */

/** What tells a key from others. An event itself can't be copied. */
export type Press = ReturnType<typeof pressOf>;

export const pressOf = (event: KeyboardEvent) => {
  const { key, code, location, ctrlKey, altKey, shiftKey, metaKey, repeat } = event;
  return { key, code, location, ctrlKey, altKey, shiftKey, metaKey, repeat };
};

/** A window that doesn't come gives the keyboard back. */
const patience = 5000;
/** A window has been asked for, and the host has not yet said which one. */
const asked = 0;
const patienceForAnswer = 1000;

const editing = new Set([
  ...['Enter', 'Tab', 'Escape', 'Backspace', 'Delete', 'Home', 'End'],
  ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
]);
const isTyped = ({ key, ctrlKey, altKey, metaKey }: Press) =>
  !ctrlKey && !altKey && !metaKey && (key.length === 1 || editing.has(key));

/** `typeHere` types into the window that has the keyboard. */
export function createTypeAhead(typeHere: (press: Press) => void) {
  let expected: number | null = null;
  let keys: Press[] = [];
  let isGiving = false;
  let end: ReturnType<typeof setTimeout> | undefined;

  const forget = () => {
    expected = null;
    keys = [];
    clearTimeout(end);
  };
  async function give(window: number, type: (press: Press) => void) {
    if (expected !== window || isGiving) return;
    clearTimeout(end);
    isGiving = true;
    while (expected === window && keys.length > 0) {
      type(keys.shift()!);
      await new Promise((done) => setTimeout(done)); // until the page has dealt with it
    }
    isGiving = false;
    if (expected === window) forget();
  }
  /** No window has come of it: the keys are for the one in use. */
  const answered = () => void give(asked, typeHere);

  return {
    forget,
    give,
    ask() {
      if (expected != null) return;
      expected = asked;
      end = setTimeout(answered, patienceForAnswer);
    },
    answered,
    /** What was typed for another window that is still to come is meant for this one. */
    expect(window: number) {
      expected = window;
      clearTimeout(end);
      end = setTimeout(forget, patience);
    },
    gone(window: number) {
      if (expected === window) forget();
    },
    /** True: the key waits, and nobody else may have it. */
    hold(press: Press): boolean {
      if (expected == null || !isTyped(press)) return false;
      if (!press.repeat) keys.push(press); // the key that has opened the window may still be down
      return true;
    },
  };
}
