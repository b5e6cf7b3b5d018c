/** Fits a document to its sheets. Self-contained: the printer's browser gets it as text. */

/**
 * The browser makes a page that is too wide smaller, to two thirds at most, but only looks at what stands out on the
 * right: of a document from right to left it cuts columns off. So the document grows to the right here, and only its
 * content runs from right to left; `contain` keeps that direction from being passed on to the sheet. All of it holds before
 * the page is laid out for paper: then it would be too late for the direction.
 */
export function keepColumns(sheetWidth?: number): void {
  const { documentElement: root, body } = document;
  const isLandscape = (rules: CSSRuleList): boolean =>
    [...rules].some((rule) => {
      if (rule instanceof CSSPageRule)
        return !rule.selectorText && /landscape/.test(rule.style.getPropertyValue('size'));
      return 'cssRules' in rule && isLandscape(rule.cssRules as CSSRuleList);
    });
  // A4 without its margins, in the page's units.
  const ownWidth = () =>
    [...document.styleSheets].some(({ cssRules }) => isLandscape(cssRules)) ? 1011 : 715;

  const { direction } = getComputedStyle(body);
  const style = document.createElement('style');
  style.textContent = `html { direction: ltr !important }
    body { direction: ${direction} !important; contain: style; width: min-content !important; min-width: 100% !important }`;
  root.append(style);
  const width = sheetWidth ?? ownWidth();
  root.style.width = `${width}px`; // until it is measured: the window may be wider than the sheet
  const excess = body.scrollWidth / (1.45 * width);
  root.style.width = '';
  if (excess > 1) body.style.zoom = String(1 / excess);
}
