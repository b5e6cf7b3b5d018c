/**
 * Ctrl+Enter leads on to the next grid of a document, where its first free line is: Tab would take a step for each cell
 * of fifty lines.
 */

import type { KeyboardEvent } from 'react';

const isFree = (row: Element): boolean =>
  [...row.querySelectorAll('input')].every(({ value }) => value === '');

export function goToNextGrid(event: KeyboardEvent<HTMLElement>): void {
  const { key, ctrlKey, altKey, shiftKey, target, currentTarget } = event;
  if (key !== 'Enter' || !ctrlKey || altKey || shiftKey) return;
  const grids = [...currentTarget.querySelectorAll('.grid')];
  const next = grids[grids.findIndex((grid) => grid.contains(target as Node)) + 1] ?? grids[0];
  const rows = [...(next?.querySelectorAll('[data-document-grid-row]') ?? [])];
  const row = rows.find(isFree) ?? rows[0];
  row?.querySelector<HTMLInputElement>('input:not([readonly])')?.focus();
  event.preventDefault();
}
