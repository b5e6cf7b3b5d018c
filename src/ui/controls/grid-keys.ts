/**
 * The keyboard of document grids. A grid marks its rows with `data-document-grid-row` and the delete button of a row
 * with `data-document-grid-delete-row`; `data-document-grid-delete-behavior="row"` on the container lets the plain
 * Delete key remove rows. Fields for statements carry `data-entry-field-role="statement"`.
 */

import type { FocusEvent, KeyboardEvent } from 'react';
import { readingStep } from './keys.ts';

const ROW = '[data-document-grid-row]';
/** Selects and dates of this folder are buttons. */
const ENTRIES = 'input, textarea, select, button[role="combobox"]';
type Entry = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement | HTMLButtonElement;

const isEditable = (element: Element | null): element is HTMLInputElement | HTMLTextAreaElement =>
  (element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && element.type !== 'hidden')) &&
  !element.disabled &&
  !element.readOnly;

const isNavigable = (element: Entry): boolean =>
  element.type !== 'hidden' &&
  !element.disabled &&
  element.tabIndex !== -1 &&
  !element.closest('[popover]') &&
  element.getClientRects().length > 0;

const entriesOf = (row: Element): Entry[] => [...row.querySelectorAll<Entry>(ENTRIES)];

/** Empties a field the way typing does, so that the window's own handling notices. */
function emptyField(field: HTMLInputElement | HTMLTextAreaElement): void {
  const prototype =
    field instanceof HTMLInputElement ? HTMLInputElement.prototype : HTMLTextAreaElement.prototype;
  Object.getOwnPropertyDescriptor(prototype, 'value')!.set!.call(field, '');
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

function take(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

/** The focused element and its row. A list that has opened from a cell keeps its keys. */
function focusedIn(grid: Element): { field: Element; row: Element } | null {
  const field = document.activeElement;
  const row = field?.closest(ROW);
  return field && row && grid.contains(row) && !field.closest('[popover]') ? { field, row } : null;
}

/** Delete empties a cell, Ctrl+Delete a row. Answers whether it took the key. */
export function handleDocumentGridDelete(event: KeyboardEvent<HTMLElement>): boolean {
  if (
    event.key !== 'Delete' ||
    event.altKey ||
    event.metaKey ||
    event.shiftKey ||
    event.nativeEvent.isComposing
  )
    return false;
  const grid = event.currentTarget;
  const focused = focusedIn(grid);
  if (!focused || !isEditable(focused.field)) return false;
  const { field, row } = focused;

  take(event);
  if (!event.ctrlKey && grid.dataset.documentGridDeleteBehavior !== 'row') {
    emptyField(field);
    return true;
  }
  const deleteRow = row.querySelector<HTMLButtonElement>('button[data-document-grid-delete-row]:enabled');
  if (deleteRow) deleteRow.click();
  else entriesOf(row).filter(isEditable).forEach(emptyField);
  return true;
}

interface Centre {
  x: number;
  y: number;
}

function centreOf(element: Element): Centre {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return { x: (left + right) / 2, y: (top + bottom) / 2 };
}

/** Where elements lie on the screen, smallest first: the order of the page may be another one. */
function inOrder<Item extends Element>(elements: readonly Item[], axis: keyof Centre): Item[] {
  const centres = new Map(elements.map((element) => [element, centreOf(element)[axis]]));
  return elements.toSorted((left, right) => centres.get(left)! - centres.get(right)!);
}

function nextField(grid: Element, row: Element, field: Entry, key: string): Entry | undefined {
  if (key === 'ArrowLeft' || key === 'ArrowRight') {
    const fields = inOrder(entriesOf(row).filter(isNavigable), 'x');
    return fields[fields.indexOf(field) + (key === 'ArrowLeft' ? -1 : 1)];
  }
  const rows = inOrder([...grid.querySelectorAll(ROW)], 'y');
  const target = rows[rows.indexOf(row) + (key === 'ArrowUp' ? -1 : 1)];
  if (!target) return undefined;
  const { x } = centreOf(field);
  const distance = (candidate: Entry) => Math.abs(centreOf(candidate).x - x);
  return entriesOf(target)
    .filter(isNavigable)
    .reduce<Entry | undefined>(
      (nearest, candidate) => (nearest && distance(nearest) <= distance(candidate) ? nearest : candidate),
      undefined,
    );
}

/** For a grid's container: `onKeyDownCapture={handleDocumentGridKeyDown}`. */
export function handleDocumentGridKeyDown(event: KeyboardEvent<HTMLElement>): void {
  if (handleDocumentGridDelete(event)) return;
  const isPlainArrow =
    /^Arrow(Up|Down|Left|Right)$/.test(event.key) &&
    !(event.altKey || event.ctrlKey || event.metaKey || event.shiftKey || event.nativeEvent.isComposing);
  if (!isPlainArrow) return;
  const focused = focusedIn(event.currentTarget);
  if (!focused) return;
  const field = entriesOf(focused.row)
    .filter(isNavigable)
    .find((entry) => entry === focused.field);
  if (!field) return;
  // Up and down open a select or a calendar, and an open one has all arrows for itself.
  const isDrop = field instanceof HTMLButtonElement;
  if (isDrop && (field.ariaExpanded === 'true' || !readingStep(event.key))) return;

  const target = nextField(event.currentTarget, focused.row, field, event.key);
  if (!target) return;
  take(event);
  target.focus({ preventScroll: true });
  target.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  if ('select' in target) target.select();
}

const TEXT_TYPES = ['text', 'number', 'email', 'password', 'tel', 'url'];

export function canSelectOnFocus(field: EventTarget | null): field is HTMLInputElement | HTMLTextAreaElement {
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return false;
  if (field.disabled || field.readOnly || field.value === '') return false;
  if (field.dataset.entryFieldRole === 'statement') return false;
  return field instanceof HTMLTextAreaElement || TEXT_TYPES.includes(field.type);
}

/** For a document's whole section: `onFocusCapture={selectAllOnFocus}`. Typing then replaces what stands there. */
export function selectAllOnFocus(event: FocusEvent): void {
  if (canSelectOnFocus(event.target)) event.target.select();
}
