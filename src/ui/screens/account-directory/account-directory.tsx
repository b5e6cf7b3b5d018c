/** The tree of accounts beside the accounts of the chosen one, or beside what a search finds. */

import { useCallback, useDeferredValue, useMemo, useState } from 'react';
import { ask, bridge } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { askUser, tellUser } from '../../controls/questions.tsx';
import { describeFailure } from '../../failures.ts';
import { ContextMenu, type Point } from '../../kits/context-menu.tsx';
import { DirectoryWindow } from '../../kits/directory/directory-window.tsx';
import { Tree, useExpanded } from '../../kits/directory/tree.tsx';
import { openLedger } from '../../kits/report/open-window.ts';
import { NothingListed } from '../../kits/use-list.tsx';
import { useLookupSearch } from '../../lookups.ts';
import { ACCOUNT_TREE_WIDTH_STORAGE_KEY } from '../../page-storage.ts';
import type { ScreenProps } from '../../routes.ts';
import { AccountTools, treeOfAccounts, useAccounts, useRequestedParties } from './account-list.tsx';
import { accountTree, findAccounts, matchesDirectoryPartyFilter, type AccountNode } from './account-tree.ts';

function openCard({ account }: AccountNode): void {
  const { id, accountNumber, accountName, parentAccountName, finalAccountName, currencyName } = account;
  const names = { accountNumber, accountName, parentAccountName, finalAccountName, currencyName };
  void bridge().openAccountCardWindow?.({ accountId: id, ...names });
}

function openCardBelow({ label, account }: AccountNode): void {
  const { finalAccountName, currencyName } = account;
  void bridge().openAccountCardWindow?.({
    action: 'new',
    parentAccountName: label,
    finalAccountName,
    currencyName,
  });
}

export function AccountDirectory({ onClose }: ScreenProps) {
  const { list, nodes } = useAccounts();
  const [expanded, toggle, closeAll] = useExpanded();
  const { partyType, title: givenTitle } = useRequestedParties((partyType) => partyType && closeAll());
  const [folderId, setFolderId] = useState('');
  const search = useLookupSearch('account-directory', () => setFolderId(''));
  const [selectedId, setSelectedId] = useState('');
  const [menu, setMenu] = useState<{ node: AccountNode; at: Point } | null>(null);
  const [isDeleting, setDeleting] = useState(false);

  const visible = useMemo(
    () => (partyType === '' ? nodes : nodes.filter((node) => matchesDirectoryPartyFilter(node, partyType))),
    [nodes, partyType],
  );
  const tree = useMemo(() => accountTree(nodes, visible), [nodes, visible]);
  const folder = visible.find(({ id }) => id === folderId);
  const selected = visible.find(({ id }) => id === selectedId);
  const wanted = useDeferredValue(search[0]).trim();
  /** What a folder holds of the searched text; without one, the whole chart is searched. */
  const find = useCallback(
    (text: string): readonly AccountNode[] => {
      if (folder) return findAccounts(tree.childrenOf(folder), text);
      return text === '' ? [] : findAccounts(visible, text);
    },
    [folder, tree, visible],
  );
  const content = useMemo(() => find(wanted), [find, wanted]);

  const openFolder = (node: AccountNode | null) => {
    setFolderId(node?.id ?? '');
    setSelectedId('');
  };
  const select = (node: AccountNode | null) => setSelectedId(node?.id ?? '');

  const remove = async ({ account, label }: AccountNode) => {
    const isSure = await askUser({
      title: 'تأكيد حذف الحساب',
      text: `سيتم حذف ${label} من الملف المفتوح.`,
      sign: 'delete',
      confirm: 'تأكيد الحذف',
    });
    if (!isSure) return;
    setDeleting(true);
    const { id, updatedAt } = account;
    const answer = await ask('deleteAccountCard', { id, updatedAt });
    setDeleting(false);
    if (answer.ok) openFolder(null);
    else await tellUser('تعذر حذف الحساب', describeFailure(answer.error, 'تعذر حذف الحساب'), 'error');
  };

  const isOfParties = partyType === 'party-card';
  const title = givenTitle || (isOfParties ? 'دليل الزبائن' : 'دليل الحسابات');
  const treeLabel = isOfParties ? 'شجرة الزبائن والموردين' : 'شجرة الحسابات';
  const target = selected ?? folder;
  const shared = {
    ...treeOfAccounts,
    childrenOf: tree.childrenOf,
    expanded,
    onToggle: ({ id }: AccountNode) => toggle(id),
    onOpen: openCard,
  };
  const openMenu = (choose: (node: AccountNode) => void) => (node: AccountNode, at: Point) => {
    choose(node);
    setMenu({ node, at });
  };
  return (
    <DirectoryWindow
      title={title}
      caption={isOfParties ? treeLabel : undefined}
      onClose={onClose}
      search={search}
      onDown={() => {
        const found = find(search[0].trim()); // the text may be newer than what is drawn
        if (!selected || !found.includes(selected)) select(found[0] ?? null);
      }}
      tools={
        <>
          <AccountTools list={list} disabled={isDeleting} newAccount={{ accountName: '', partyType }} />
          <Button
            kind="danger"
            icon="delete"
            label="حذف"
            disabled={!target || list.isLoading || isDeleting}
            onClick={() => target && void remove(target)}
          />
        </>
      }
      treeLabel={treeLabel}
      contentLabel={`محتوى ${title}`}
      resized="شجرة الحسابات"
      widthKey={ACCOUNT_TREE_WIDTH_STORAGE_KEY}
      tree={
        <Tree
          {...shared}
          label={treeLabel}
          nodes={tree.roots}
          selectedKey={folder?.id ?? ''}
          onSelect={openFolder}
          onMenu={openMenu(openFolder)}
        >
          <NothingListed list={list} nothing="لا توجد حسابات" />
        </Tree>
      }
      content={
        <Tree
          {...shared}
          label={`محتوى ${title}`}
          nodes={content}
          selectedKey={selected?.id ?? ''}
          onSelect={select}
          onMenu={openMenu(select)}
        >
          <NothingListed list={list} nothing="لا توجد حسابات في هذا الحساب" />
        </Tree>
      }
    >
      {menu && (
        <ContextMenu
          label={menu.node.label}
          at={menu.at}
          onClose={() => setMenu(null)}
          entries={[
            {
              label: 'دفتر الأستاذ',
              onChoose: () => void openLedger({ ...menu.node.account, accountId: menu.node.account.id }),
            },
            { label: 'بطاقة الحساب', onChoose: () => openCard(menu.node) },
            { label: 'إضافة حساب فرعي', onChoose: () => openCardBelow(menu.node) },
            {
              label: 'حذف الحساب',
              isDanger: true,
              disabled: isDeleting,
              onChoose: () => void remove(menu.node),
            },
          ]}
        />
      )}
    </DirectoryWindow>
  );
}
