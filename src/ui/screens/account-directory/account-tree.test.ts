import { expect, test } from 'vitest';
import type { AccountCard } from '../../../contract/records.ts';
import { treeRows } from '../../kits/directory/tree-rows.ts';
import { accountNode, accountTree, findAccounts, matchesDirectoryPartyFilter } from './account-tree.ts';

const chart = (...accounts: [number: string, name: string, parent?: string, partyType?: string][]) =>
  accounts.map(([accountNumber, accountName, parentAccountName = '', partyType = ''], index) =>
    accountNode({ id: index + 1, accountNumber, accountName, parentAccountName, partyType } as AccountCard),
  );

/** Every branch opened: "1 (12 (121))". */
function drawn(nodes: ReturnType<typeof chart>, visible = nodes): string {
  const { roots, childrenOf } = accountTree(nodes, visible);
  const expanded = new Set(nodes.map(({ id }) => id));
  const rows = treeRows({ nodes: roots, keyOf: ({ id }) => id, childrenOf, expanded });
  return rows.map(({ node, level }) => '-'.repeat(level - 1) + node.code).join(' ');
}

test.each([
  [
    'numbers by their value, the final accounts last',
    chart(['02', 'المتاجرة'], ['10', 'ي'], ['00', 'الميزانية'], ['2', 'ب'], ['01', 'الأرباح']),
    '2 10 00 -01 -02',
  ],
  [
    'by the parent that they name, before their number',
    chart(['1', 'أ'], ['2', 'ب'], ['25', 'ج', 'أ'], ['101', 'د', 'ب']),
    '1 -25 2 -101',
  ],
  [
    'by their number where the named parent is gone',
    chart(['12', 'أ'], ['1255', 'ب', 'لا أحد'], ['125', 'ج']),
    '12 -125 --1255',
  ],
  ['nowhere when they name each other', chart(['1', 'أ', 'ب'], ['2', 'ب', 'أ'], ['3', 'ج']), '3'],
])('accounts stand %s', (_name, nodes, tree) => {
  expect(drawn(nodes)).toBe(tree);
});

test('customers and suppliers stand at the top when their parents are neither', () => {
  const nodes = chart(
    ['12', 'الاصول المتداولة'],
    ['121', 'الزبائن', 'الاصول المتداولة'],
    ['121001', 'سامر', 'الزبائن'],
    ['131', 'الصندوق'],
    ['99', 'ليلى', '', 'supplier'],
  );
  expect(
    drawn(
      nodes,
      nodes.filter((node) => matchesDirectoryPartyFilter(node, 'party-card')),
    ),
  ).toBe('99 121 -121001');
});

test('a search looks through numbers, names and parents', () => {
  const nodes = chart(['1', 'Cash', 'أ'], ['20', 'بنك', 'cash'], ['3', 'ج']);
  expect(findAccounts(nodes, ' CASH ').map(({ code }) => code)).toEqual(['1', '20']);
});
