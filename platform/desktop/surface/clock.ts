/** `requestAnimationFrame` that also runs while the browser draws nothing because something covers the surface. */

export function createClock() {
  const nativeRequest = window.requestAnimationFrame.bind(window);
  let waiting = new Map<number, FrameRequestCallback>();
  let last = 0;

  const run = (time: number) => {
    const due = waiting;
    waiting = new Map();
    for (const callback of due.values()) {
      try {
        callback(time);
      } catch (error) {
        reportError(error);
      }
    }
  };
  window.requestAnimationFrame = (callback) => {
    if (waiting.size === 0) nativeRequest(run);
    waiting.set(++last, callback);
    return last;
  };
  window.cancelAnimationFrame = (number) => void waiting.delete(number);
  return { tick: () => run(performance.now()) };
}
