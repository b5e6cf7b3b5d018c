/** Where windows stand: sizes that fit the work area, and the cascade of work windows. Arithmetic only. */
import type { Bounds } from '../../../platform/desktop/types.ts';

export interface Sizes {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
}

/** Kept free between a child window and every edge of the work area. The main window keeps nothing free. */
export const WORKSPACE_WINDOW_LAYOUT_MARGIN = 16;

/** Offsets from the centre of the main window. The ninth work window stands where the first did. */
export const WORKSPACE_WINDOW_LAYOUT_SLOTS = [
  [0, 0],
  [-220, 56],
  [220, 112],
  [-132, 168],
  [132, 224],
  [-264, 280],
  [264, 336],
  [0, 392],
] as const;

/** The lower end holds when the range is empty. */
export const clampWindowPosition = (value: number, min: number, max: number): number =>
  Math.max(min, Math.min(value, max));

/** Size and minimum size as far as the work area has room for them. */
export function fitWindowOptionsToWorkArea<Options extends Sizes>(
  options: Options,
  workArea: Bounds,
  margin = WORKSPACE_WINDOW_LAYOUT_MARGIN,
): Options {
  const width = Math.min(options.width, workArea.width - 2 * margin);
  const height = Math.min(options.height, workArea.height - 2 * margin);
  return {
    ...options,
    width,
    height,
    ...(options.minWidth != null && { minWidth: Math.min(options.minWidth, width) }),
    ...(options.minHeight != null && { minHeight: Math.min(options.minHeight, height) }),
  };
}

/** Moves a window that exists into the work area; one that lies inside stays where it is. */
export function fitBoundsToWorkArea(
  bounds: Bounds & Sizes,
  workArea: Bounds,
  margin: number,
): Bounds & Required<Sizes> {
  const { width, height, minWidth = 0, minHeight = 0 } = fitWindowOptionsToWorkArea(bounds, workArea, margin);
  return { ...insideWorkArea({ ...bounds, width, height }, workArea, margin), minWidth, minHeight };
}

export function insideWorkArea({ x, y, width, height }: Bounds, workArea: Bounds, margin: number): Bounds {
  const left = workArea.x + margin;
  const top = workArea.y + margin;
  return {
    x: clampWindowPosition(x, left, workArea.x + workArea.width - width - margin),
    y: clampWindowPosition(y, top, workArea.y + workArea.height - height - margin),
    width,
    height,
  };
}

export const centredIn = (area: Bounds, { width, height }: Sizes): Bounds => ({
  x: area.x + Math.round((area.width - width) / 2),
  y: area.y + Math.round((area.height - height) / 2),
  width,
  height,
});

/** `others` counts the work windows on the screen. */
export function getWorkspaceWindowInitialBounds(
  size: Sizes,
  mainWindow: Bounds,
  workArea: Bounds,
  others: number,
): Bounds {
  const [right, down] = WORKSPACE_WINDOW_LAYOUT_SLOTS[others % WORKSPACE_WINDOW_LAYOUT_SLOTS.length]!;
  const centred = centredIn(mainWindow, size);
  return insideWorkArea(
    { ...centred, x: centred.x + right, y: centred.y + down },
    workArea,
    WORKSPACE_WINDOW_LAYOUT_MARGIN,
  );
}
