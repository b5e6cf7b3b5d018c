/** Hands an account back to the window that asked. A search that only one account meets chooses it by itself. */

import { useDeferredValue, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { matchesPartyType } from '../../../shared/accounts/accounts.ts';
import { bridge } from '../../bridge.ts';
import { Window } from '../../controls/window.tsx';
import { Tree, useExpanded } from '../../kits/directory/tree.tsx';
import { PickerFooter, useEscape } from '../../kits/picker/picker-window.tsx';
import { SearchBar } from '../../kits/search-bar.tsx';
import { NothingListed } from '../../kits/use-list.tsx';
import { useLookupSearch } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';
import { AccountTools, treeOfAccounts, useAccounts, useRequestedParties } from './account-list.tsx';
import { accountTree, findAccounts, type AccountNode } from './account-tree.ts';

const titles: Record<string, string> = {
  'party-card': 'اختيار زبون/مورد',
  supplier: 'اختيار مورد',
  customer: 'اختيار عميل',
};

/** Leaves time to type on, or to see what is being chosen. */
const CHOICE_DELAY_MS = 120;

function choose({ account, code, label }: AccountNode): void {
  const { id, parentAccountName, finalAccountName, currencyName, partyType } = account;
  const names = { accountNumber: code, accountName: label, parentAccountName, finalAccountName };
  void bridge().selectAccountCard?.({ id, ...names, currencyName, partyType });
}

export function AccountPicker({ onClose }: ScreenProps) {
  const { list, nodes } = useAccounts();
  const [selectedId, setSelectedId] = useState('');
  // Whoever asks next must not be given what was marked for another window, nor a chart that was read long before.
  const { partyType } = useRequestedParties(() => {
    setSelectedId('');
    list.read();
  });
  const [search, setSearch] = useLookupSearch('account-picker');
  const [expanded, toggle] = useExpanded();
  const panel = useRef<HTMLElement>(null);
  useEscape(onClose);

  const tree = useMemo(() => accountTree(nodes), [nodes]);
  const wanted = useDeferredValue(search).trim();
  const found = useMemo(() => {
    if (partyType !== '')
      return findAccounts(
        nodes.filter(({ account }) => matchesPartyType(account, partyType)),
        wanted,
      );
    return wanted === '' ? tree.roots : findAccounts(nodes, wanted);
  }, [nodes, tree, partyType, wanted]);
  const selected = nodes.find(({ id }) => id === selectedId);

  const onlyFound = found.length === 1 && wanted !== '' && !list.isLoading ? found[0] : undefined;
  const lastChoice = useRef('');
  const chooseOnlyFound = useEffectEvent((choice: string) => {
    lastChoice.current = choice;
    if (onlyFound) choose(onlyFound);
  });
  useEffect(() => {
    const choice = `${wanted}\n${onlyFound?.id}`;
    if (!onlyFound || lastChoice.current === choice) return;
    const timer = setTimeout(() => chooseOnlyFound(choice), CHOICE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [onlyFound, wanted]);

  const title = titles[partyType] ?? 'اختيار حساب';
  return (
    <Window title={title} onClose={onClose}>
      <SearchBar
        search={search}
        onSearch={setSearch}
        onEnter={() => selected && found.includes(selected) && choose(selected)}
        onDown={() => {
          if (!(selected && found.includes(selected))) setSelectedId(found[0]?.id ?? '');
          panel.current?.querySelector<HTMLElement>('[role="tree"]')?.focus();
        }}
      >
        <div className="commandbar__group">
          <AccountTools list={list} />
        </div>
      </SearchBar>
      <div className="window__body">
        <section className="panel panel--grow" ref={panel}>
          <Tree
            {...treeOfAccounts}
            label={title}
            nodes={found}
            childrenOf={tree.childrenOf}
            expanded={expanded}
            onToggle={({ id }) => toggle(id)}
            selectedKey={selectedId}
            onSelect={(node) => setSelectedId(node?.id ?? '')}
            onOpen={choose}
          >
            <NothingListed list={list} nothing="لا توجد حسابات" />
          </Tree>
        </section>
      </div>
      <PickerFooter chosen={selected} onTake={choose} />
    </Window>
  );
}
