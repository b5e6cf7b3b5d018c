/** Of a double click whose first press has answered a question: what lies there now wasn't meant. */

/** In milliseconds. */
const LONGEST_DOUBLE_CLICK = 500;
/** In pixels. */
const FARTHEST = 4;

/** Gets each press of the mouse, in whatever window or question. Answers true for such a second one. */
export function createPressReader(): (press: PointerEvent) => boolean {
  let last = { question: null as Element | null, x: 0, y: 0, at: 0 };
  return ({ target, screenX: x, screenY: y, view, timeStamp }) => {
    const before = last;
    const at = view!.performance.timeOrigin + timeStamp; // each page has a clock of its own
    last = { question: (target as Element).closest('[aria-modal="true"]'), x, y, at };
    if (!before.question || before.question.isConnected) return false;
    return at - before.at < LONGEST_DOUBLE_CLICK && Math.hypot(x - before.x, y - before.y) < FARTHEST;
  };
}
