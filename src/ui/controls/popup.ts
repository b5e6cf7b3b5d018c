/** Lists and calendars that open beside a field. They stand in the browser's top layer, so nothing cuts them off. */

import { useLayoutEffect, useRef } from 'react';

export interface Size {
  width: number;
  height: number;
}

type Edges = Pick<DOMRect, 'top' | 'right' | 'bottom'>;

interface Placement {
  left: number;
  top: number;
  maxHeight?: number;
}

const MARGIN = 8;

/** Right edges line up, as long as the popup stays in the window. */
const alignedLeft = (field: Edges, popup: Size, view: Size): number =>
  Math.min(Math.max(MARGIN, field.right - popup.width), Math.max(MARGIN, view.width - popup.width - MARGIN));

/** A calendar keeps its size: where there is no room beneath the field, it moves up. */
export const placeCalendar = (field: Edges, popup: Size, view: Size): Placement => ({
  left: alignedLeft(field, popup, view),
  top: Math.min(field.bottom + 6, Math.max(MARGIN, view.height - popup.height - MARGIN)),
});

/** A list stands beneath its field, or above it when there is more room, and never hides it. */
export function placeList(field: Edges, popup: Size, view: Size): Placement {
  const gap = 3;
  const below = view.height - field.bottom - gap - MARGIN;
  const above = field.top - gap - MARGIN;
  const isBelow = popup.height <= below || below >= above;
  const maxHeight = Math.min(popup.height, isBelow ? below : above);
  return {
    left: alignedLeft(field, popup, view),
    top: isBelow ? field.bottom + gap : field.top - gap - maxHeight,
    maxHeight,
  };
}

/** A submenu opens on the left of its row, level with it as long as it stays in the window. */
export const placeSubmenu = (row: DOMRect, popup: Size, view: Size): Placement => ({
  left: row.left - popup.width,
  top: Math.max(0, Math.min(row.top - 5, view.height - popup.height - MARGIN)),
});

/**
 * Opens the popup beside the field while `isOpen`, and places it again with the window and with `content`.
 * The popup's element carries `popover="manual"` and is drawn only while open.
 */
export function usePopup<Field extends HTMLElement, Popup extends HTMLElement>(
  isOpen: boolean,
  place: (field: DOMRect, popup: Size, view: Size) => Placement,
  content?: unknown,
) {
  const field = useRef<Field>(null);
  const popup = useRef<Popup>(null);
  useLayoutEffect(() => {
    const element = popup.current;
    if (!isOpen || !element) return;
    const move = () => {
      const edges = field.current!.getBoundingClientRect();
      element.style.setProperty('--field-width', `${edges.width}px`);
      element.style.maxHeight = '';
      const size = { width: element.offsetWidth, height: element.offsetHeight };
      const { left, top, maxHeight } = place(edges, size, { width: innerWidth, height: innerHeight });
      Object.assign(element.style, {
        left: `${left}px`,
        top: `${top}px`,
        maxHeight: maxHeight === undefined ? '' : `${maxHeight}px`,
      });
    };
    if (!element.matches(':popover-open')) element.showPopover();
    move();
    const moveWithPage = (event: Event) => {
      if (!element.contains(event.target as Node)) move();
    };
    addEventListener('resize', move);
    addEventListener('scroll', moveWithPage, true);
    return () => {
      removeEventListener('resize', move);
      removeEventListener('scroll', moveWithPage, true);
    };
  }, [isOpen, place, content]);
  return { field, popup };
}
