/** A text that its field or cell has no room for is shown whole while the pointer rests on it. */

const shownWhole = new WeakSet<HTMLElement>();

export function tellCutText({ target }: MouseEvent): void {
  if (!(target instanceof HTMLInputElement) || target.type === 'password') return;
  if (target.title && !shownWhole.has(target)) return;
  const isCut = target.scrollWidth > target.clientWidth;
  target.title = isCut ? target.value : '';
  if (isCut) shownWhole.add(target);
}
