/** The chart of accounts as a tree. Only the branches that are looked at are sorted: a chart may hold 20,000 accounts. */

import type { AccountCard } from '../../../contract/records.ts';
import { findParentAccountByNumber } from '../../../shared/accounts/account-relations.ts';
import { matchesPartyType, resolvePartyType } from '../../../shared/accounts/accounts.ts';
import { foldText } from '../../../shared/lookup.ts';

export interface AccountNode {
  id: string;
  account: AccountCard;
  code: string;
  label: string;
  parentName: string;
}

export interface AccountTree {
  roots: readonly AccountNode[];
  childrenOf: (node: AccountNode) => readonly AccountNode[];
}

export const accountNode = (account: AccountCard): AccountNode => ({
  id: String(account.id),
  account,
  code: account.accountNumber,
  label: account.accountName || 'حساب بدون اسم',
  parentName: account.parentAccountName,
});

/** Most are found by their first text: the others are not even looked at. */
const matches = ({ code, label, parentName, account }: AccountNode, wanted: string): boolean =>
  [label, code, parentName, account.finalAccountName, account.currencyName].some((text) =>
    foldText(text).includes(wanted),
  );

export const hasPartyRole = ({ account }: AccountNode): boolean => matchesPartyType(account, 'party-card');

/** Customers and suppliers are also those whose number or name says so. */
export const matchesDirectoryPartyFilter = ({ account }: AccountNode, filter: string): boolean =>
  filter === 'party-card'
    ? matchesPartyType({ partyType: resolvePartyType(account) }, filter)
    : matchesPartyType(account, filter);

export function findAccounts(nodes: readonly AccountNode[], search: string): readonly AccountNode[] {
  const wanted = foldText(search);
  return wanted === '' ? nodes : nodes.filter((node) => matches(node, wanted));
}

const byCode = new Intl.Collator('ar', { numeric: true, sensitivity: 'base' });
const byLabel = new Intl.Collator('ar');
/** The final accounts close the list. */
const isFinal = ({ code }: AccountNode) => Number(['00', '01', '02'].includes(code));

export const compareTreeNodes = (left: AccountNode, right: AccountNode): number =>
  isFinal(left) - isFinal(right) ||
  byCode.compare(left.code, right.code) ||
  byLabel.compare(left.label, right.label);

const NO_NODES: readonly AccountNode[] = [];

/** Every account stands under the one it names, else under the one whose number its own continues. */
export function accountTree(
  nodes: readonly AccountNode[],
  visible: readonly AccountNode[] = nodes,
): AccountTree {
  const nodesByLabel = new Map<string, AccountNode>();
  const nodesByCode = new Map<string, AccountNode>();
  for (const node of nodes) {
    nodesByLabel.set(node.label, node);
    if (node.code !== '') nodesByCode.set(node.code, node);
  }

  const shown = new Set(visible);
  const roots: AccountNode[] = [];
  const children = new Map<AccountNode, AccountNode[]>();
  for (const node of visible) {
    const parent =
      (node.parentName !== '' && nodesByLabel.get(node.parentName)) ||
      findParentAccountByNumber(node.code, nodesByCode);
    if (!parent || parent === node || !shown.has(parent)) roots.push(node);
    else if (children.has(parent)) children.get(parent)!.push(node);
    else children.set(parent, [node]);
  }

  const sorted = new Set<AccountNode>();
  return {
    roots: roots.sort(compareTreeNodes),
    childrenOf(node) {
      const below = children.get(node);
      if (!below) return NO_NODES;
      if (!sorted.has(node)) below.sort(compareTreeNodes);
      sorted.add(node);
      return below;
    },
  };
}
