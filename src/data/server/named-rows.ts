/** The rows of an answer, with their values under the names of their columns. */

/** As the driver hands them over in its array mode. */
export type ListedRows = unknown[][] & { columns: readonly { name: string }[] };

/**
 * An object that gets its columns one by one, as the driver would do it, becomes a hash table from the twentieth on: six
 * times as large, and ten times as slow to make. A copy of one that has them all doesn't. Two columns of one name come as
 * a list.
 */
export function nameColumns(rows: ListedRows): Record<string, unknown>[] {
  const names = rows.columns.map(({ name }) => name);
  const isFirst = names.map((name, index) => names.indexOf(name) === index);
  const empty: Record<string, unknown> = Object.fromEntries(names.map((name) => [name, null]));
  return rows.map((values) => {
    const row = { ...empty };
    for (let index = 0; index < names.length; index += 1) {
      const name = names[index]!;
      row[name] = isFirst[index] ? values[index] : [row[name], values[index]].flat();
    }
    return row;
  });
}
