/** Where the overlay with an open menu of the main window stands. Arithmetic only. */
import type { Bounds } from '../../../platform/desktop/types.ts';
import type { MenuOverlayRequest } from '../../contract/application.ts';
import { insideWorkArea } from './window-layout.ts';

const EDGE = 8;
const GAP = 10;
/** Submenus open on the left of their menu. */
const SUBMENU_WIDTH = 188;
const ITEM_HEIGHT = 33;
const LEAST_HEIGHT = 160;

export type MenuPlace = Partial<
  Pick<MenuOverlayRequest, 'rect' | 'width' | 'height' | 'hasSubmenu' | 'submenuItemCount'>
> & { sourceBounds: { x: number; y: number }; sourceZoomFactor: number };

/** The menu's centre stands below the button's. A page sends its numbers as it likes. */
export function getMenuOverlayBounds(request: MenuPlace, workArea: Bounds): Bounds {
  const { rect, sourceBounds } = request;
  const zoom = Math.max(0.25, finiteNumber(request.sourceZoomFactor, 1));
  const menuWidth = clamp(finiteNumber(request.width, 176), 168, 260);
  const menuHeight = clamp(finiteNumber(request.height, 260), 60, 460);
  const submenuItems = Math.max(0, finiteNumber(request.submenuItemCount));
  const reserve = request.hasSubmenu ? SUBMENU_WIDTH : 0;
  const buttonCentre = (finiteNumber(rect?.x) + finiteNumber(rect?.width) / 2) * zoom;
  const buttonBottom = (finiteNumber(rect?.y) + finiteNumber(rect?.height)) * zoom;
  const height = menuHeight + (request.hasSubmenu ? submenuItems * ITEM_HEIGHT + 24 : 14);
  const top = sourceBounds.y + Math.round(buttonBottom + GAP);
  const room = workArea.y + workArea.height - EDGE - top;
  return insideWorkArea(
    {
      x: sourceBounds.x + Math.round(buttonCentre - menuWidth / 2) - reserve,
      y: top,
      width: menuWidth + reserve,
      // On a low display the rows scroll: over its own button the first one would be pressed with it.
      height: Math.min(height, Math.max(room, LEAST_HEIGHT), workArea.height - 2 * EDGE),
    },
    workArea,
    EDGE,
  );
}

function finiteNumber(value: unknown, fallback = 0): number {
  const number = value == null ? fallback : Number(value);
  return Number.isFinite(number) ? number : fallback;
}

const clamp = (value: number, lowest: number, highest: number): number =>
  Math.min(highest, Math.max(lowest, value));
