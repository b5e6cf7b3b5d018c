/** A tree as the rows that are on show: what lies in a closed node has none. */

export interface TreeSource<Node> {
  nodes: readonly Node[];
  keyOf: (node: Node) => string;
  childrenOf: (node: Node) => readonly Node[];
  expanded: ReadonlySet<string>;
}

export interface TreeRow<Node> {
  node: Node;
  key: string;
  /** A node may stand in a list of matches and again below its parent; its path is found once. */
  path: string;
  parent: TreeRow<Node> | null;
  /** 1 at the top. */
  level: number;
  place: number;
  siblings: number;
  hasChildren: boolean;
  isOpen: boolean;
}

export function treeRows<Node>({ nodes, keyOf, childrenOf, expanded }: TreeSource<Node>): TreeRow<Node>[] {
  const rows: TreeRow<Node>[] = [];
  const add = (siblings: readonly Node[], parent: TreeRow<Node> | null) => {
    siblings.forEach((node, index) => {
      const key = keyOf(node);
      const row: TreeRow<Node> = {
        node,
        key,
        path: parent ? `${parent.path}/${key}` : key,
        parent,
        level: parent ? parent.level + 1 : 1,
        place: index + 1,
        siblings: siblings.length,
        hasChildren: false,
        isOpen: false,
      };
      // Parents may name each other in a circle.
      const children = childrenOf(node).filter((child) => !isOnPath(row, keyOf(child)));
      row.hasChildren = children.length > 0;
      row.isOpen = row.hasChildren && expanded.has(key);
      rows.push(row);
      if (row.isOpen) add(children, row);
    });
  };
  add(nodes, null);
  return rows;
}

function isOnPath<Node>(row: TreeRow<Node>, key: string): boolean {
  for (let above: TreeRow<Node> | null = row; above; above = above.parent) if (above.key === key) return true;
  return false;
}
