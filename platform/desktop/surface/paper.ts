/** Fits a document to its sheets. Self-contained: the printer's browser gets it as text. */

/**
 * The browser makes a page that is too wide smaller, to two thirds at most, but only looks at what stands out on the
 * right: of a document from right to left it cuts columns off. So the document grows to the right here, and only its
 * content runs from right to left; `contain` keeps that direction from being passed on to the sheet.
 */
export function keepColumns(sheetWidth?: number): void {
  const { documentElement: root, body } = document;
  const { direction } = getComputedStyle(body);
  const style = document.createElement('style');
  style.textContent = `@media print {
    html { direction: ltr !important }
    body { direction: ${direction} !important; contain: style; width: min-content !important; min-width: 100% !important }
  }`;
  root.append(style);
  if (sheetWidth === undefined) return;
  const excess = body.scrollWidth / (1.45 * sheetWidth);
  if (excess > 1) body.style.zoom = String(1 / excess);
}
