/** What the directory and the picker of accounts have in common. */

import { useMemo, useState } from 'react';
import { ask, bridge, useHostEvent } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import type { TreeItem } from '../../kits/directory/tree.tsx';
import { replyOf } from '../../kits/replies.ts';
import { useList } from '../../kits/use-list.tsx';
import { readWindowParam } from '../../window-params.ts';
import { accountNode, hasPartyRole, type AccountNode } from './account-tree.ts';

export function useAccounts() {
  const list = useList('الحسابات', () => replyOf(ask('listAccountCards'), 'accounts'), [
    'account-card',
    'party-card',
  ]);
  const nodes = useMemo(() => list.items.map(accountNode), [list.items]);
  return { list, nodes };
}

/** Whom the caller wants to see, and under which title. */
export function useRequestedParties(onRequest: (partyType: string) => void) {
  const [request, setRequest] = useState(() => ({
    partyType: readWindowParam('partyType'),
    newPartyType: readWindowParam('newPartyType'),
    title: readWindowParam('title'),
  }));
  useHostEvent('onLookupSearchRequested', ({ window, partyType = '', newPartyType = '', title = '' }) => {
    if (window !== 'account-picker' && window !== 'account-directory') return;
    setRequest({ partyType, newPartyType, title });
    onRequest(partyType);
  });
  return request;
}

export const treeOfAccounts = {
  keyOf: ({ id }: AccountNode) => id,
  toggleNames: ['فتح الحساب', 'إغلاق الحساب'] as const,
  describe: (node: AccountNode, hasChildren: boolean): TreeItem => ({
    icon: hasPartyRole(node) ? 'user' : hasChildren ? 'folder' : 'file',
    code: node.code,
    label: node.label,
  }),
};

interface AccountToolsProps {
  list: ReturnType<typeof useAccounts>['list'];
  disabled?: boolean;
  /** What a new account begins with. It shall be among those that the list shows. */
  newAccount?: { accountName: string; partyType: string };
}

export const AccountTools = ({ list, disabled = false, newAccount }: AccountToolsProps) => (
  <>
    <Button
      icon="new"
      label="إضافة حساب"
      disabled={disabled || list.isLoading}
      onClick={() => void bridge().openAccountCardWindow?.({ action: 'new', ...newAccount })}
    />
    <Button icon="refresh" label="تحديث" busy={list.isLoading} disabled={disabled} onClick={list.read} />
  </>
);
