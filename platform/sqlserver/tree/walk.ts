/** Questions about whole trees. */

/** Whether a node of the tree, itself included, passes the test. */
export function someNode(tree: unknown, test: (node: { kind?: string; name?: unknown }) => boolean): boolean {
  if (Array.isArray(tree)) return tree.some((each) => someNode(each, test));
  if (typeof tree !== 'object' || tree === null) return false;
  return test(tree) || Object.values(tree).some((each) => someNode(each, test));
}

export function countNodes(
  tree: unknown,
  test: (node: { kind?: string; name?: unknown }) => boolean,
): number {
  let count = 0;
  someNode(tree, (node) => {
    if (test(node)) count += 1;
    return false;
  });
  return count;
}
