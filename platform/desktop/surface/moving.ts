/** Where a window goes when the user drags it or one of its edges. */

import type { WindowLook } from '../protocol.ts';
import type { Bounds } from '../types.ts';
import type { Edge } from './sides.ts';

/** So much of a window stays on the surface that it can be taken hold of again. */
const handle = { width: 80, height: 34 };

interface Point {
  x: number;
  y: number;
}

/** A press that shakes a little is still a click. */
const shake = 3;

/** Answers what follows the pointer, given in the screen's measure; `pointer` is its place on the surface. */
export function followDrag(
  look: WindowLook,
  edge: Edge,
  from: Point,
  pointer: Point,
  place: (bounds: Bounds) => void,
): (to: Point) => void {
  const origin = { ...from };
  let start = { ...look.bounds };
  let moves = false;
  return (to) => {
    if (!moves && Math.hypot(to.x - from.x, to.y - from.y) < shake) return;
    if (!moves && look.maximized) {
      start = takenDown(look.normalBounds, innerWidth, pointer);
      origin.x = to.x;
    }
    moves = true;
    const by = { x: to.x - origin.x, y: to.y - origin.y };
    place(dragged(start, edge, by, look.limits, { width: innerWidth, height: innerHeight }));
  };
}

function dragged(
  start: Bounds,
  edge: Edge,
  by: Point,
  limits: WindowLook['limits'],
  area: { width: number; height: number },
): Bounds {
  if (edge === '') {
    return {
      ...start,
      x: between(handle.width - start.width, start.x + by.x, area.width - handle.width),
      y: between(0, start.y + by.y, area.height - handle.height),
    };
  }
  const width = between(
    Math.max(limits.minWidth, handle.width),
    start.width + (edge.includes('e') ? by.x : edge.includes('w') ? -by.x : 0),
    limits.maxWidth ?? Infinity,
  );
  const top = edge.includes('n') ? Math.max(by.y, -start.y) : 0; // the header stays below the upper edge
  const height = between(
    Math.max(limits.minHeight, handle.height),
    start.height + (edge.includes('s') ? by.y : -top),
    limits.maxHeight ?? Infinity,
  );
  return {
    x: edge.includes('w') ? start.x + start.width - width : start.x,
    y: edge.includes('n') ? start.y + start.height - height : start.y,
    width: edge.includes('e') || edge.includes('w') ? width : start.width,
    height: edge.includes('n') || edge.includes('s') ? height : start.height,
  };
}

/** A maximised window that is dragged away shrinks under the pointer, which keeps its relative place in the header. */
function takenDown(normal: Bounds, areaWidth: number, pointer: Point): Bounds {
  const x = pointer.x - (pointer.x / areaWidth) * normal.width;
  return { ...normal, x: Math.round(x), y: 0 };
}

const between = (low: number, value: number, high: number) => Math.max(low, Math.min(value, high));
