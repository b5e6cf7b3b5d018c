/** Cost centres as the host checks them and the pages offer them. */

/** The other kinds only gather centres. */
export const canCarryMovements = ({ centerType }: { centerType: string }): boolean =>
  centerType === 'main' || centerType === 'child';
