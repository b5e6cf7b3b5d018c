/** The order in which the user worked in the child windows, lowest first. Desktops don't remember it. */
import type { DesktopWindow } from '../../../platform/desktop/types.ts';

export function createChildWindowStackManager(isVisible: (window: DesktopWindow) => boolean) {
  let stack: DesktopWindow[] = [];
  let activationTarget: DesktopWindow | null = null;
  let activationGeneration = 0;

  function promote(window: DesktopWindow): void {
    stack = [...stack.filter((other) => other !== window && !other.destroyed), window];
  }

  return {
    register: promote,
    unregister(window: DesktopWindow): void {
      stack = stack.filter((other) => other !== window);
      if (activationTarget !== window) return;
      activationTarget = null;
      activationGeneration += 1;
    },
    /** Until it has ended, focus events of other windows don't change the order. */
    beginActivation(window: DesktopWindow): number {
      activationTarget = window;
      promote(window);
      return (activationGeneration += 1);
    },
    /** Focus events that the activation has caused are still on their way. */
    finishActivation(generation: number): void {
      setImmediate(() => {
        if (generation === activationGeneration) activationTarget = null;
      });
    },
    handleFocus(window: DesktopWindow): void {
      if (!activationTarget || activationTarget === window) promote(window);
    },
    /** A window that was shown without the focus takes its place among the others. */
    enforce(): void {
      for (const window of stack) if (isVisible(window)) window.raise();
    },
    /** Without the excluded window and those that end with it. */
    getTopVisible(excluded: DesktopWindow | null): DesktopWindow | null {
      return stack.findLast((window) => isVisible(window) && !belongsTo(window, excluded)) ?? null;
    },
  };
}

function belongsTo(window: DesktopWindow | null, owner: DesktopWindow | null): boolean {
  return owner != null && window != null && (window === owner || belongsTo(window.owner, owner));
}
