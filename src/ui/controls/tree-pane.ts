/** The resizable tree beside the account and material directories. */

export const TREE_PANE_MIN_WIDTH = 210;
export const TREE_PANE_DEFAULT_WIDTH = 230;
export const TREE_PANE_MAX_WIDTH = 480;

/** The width to use for a stored one, which may be missing or damaged. */
export function clampTreeWidth(stored: unknown): number {
  const width = stored == null || stored === '' ? Number.NaN : Number(stored);
  if (!Number.isFinite(width)) return TREE_PANE_DEFAULT_WIDTH;
  return Math.min(TREE_PANE_MAX_WIDTH, Math.max(TREE_PANE_MIN_WIDTH, Math.round(width)));
}
