/** The records by which reports are limited. What a report says of them differs, and stands with it. */

import type {
  AccountPickerSelection,
  MaterialGroupPickerSelection,
  MaterialPickerSelection,
} from '../../../contract/application.ts';
import { accountLabel, accountNameNumberLabel, matchesPartyType } from '../../../shared/accounts/accounts.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { materialLabel } from '../../../shared/stock/materials.ts';
import { cleanText } from '../../../shared/values.ts';
import { ask } from '../../bridge.ts';
import { pick } from '../../pick.ts';
import { replyOf, type Reply } from '../replies.ts';
import type { CriterionForm } from './criterion.tsx';

type Account = AccountPickerSelection;

const names = [({ accountName }: Account) => accountName, ({ accountNumber }: Account) => accountNumber];
const labels = [accountNameNumberLabel, accountLabel];

const accounts = {
  list: () => replyOf(ask('listAccountCards'), 'accounts'),
  names: (account: Account) => [...names, ...labels].map((read) => read(account)),
  searched: [...names, ...labels],
};

const unread = 'تعذر قراءة الحسابات';

/** Without `missing`, an empty field means all accounts. */
export const accountCriterion = (missing?: string): CriterionForm<Account> => ({
  ...accounts,
  pick: (search) => pick('account-picker', { search }),
  label: accountNameNumberLabel,
  texts: { several: 'يوجد أكثر من حساب مطابق', none: 'لا توجد نتائج مطابقة', missing, unread },
});

export const customerCriterion = (texts: { refused: string; missing?: string }): CriterionForm<Account> => ({
  ...accounts,
  pick: (search) => pick('account-picker', { search, partyType: 'customer' }),
  label: ({ accountName, accountNumber }) => accountName || accountNumber,
  accepts: (account) => matchesPartyType(account, 'customer'),
  texts: { several: 'يوجد أكثر من زبون مطابق', none: 'لا يوجد زبون مطابق', unread, ...texts },
});

/** Customers and suppliers; an empty field means all of them. */
export const partyCriterion: CriterionForm<Account> = {
  ...accounts,
  pick: (search) => pick('account-picker', { search, partyType: 'party-card' }),
  label: accountNameNumberLabel,
  accepts: (account) => matchesPartyType(account, 'party-card'),
  texts: {
    several: 'يوجد أكثر من حساب مطابق',
    none: 'لا يوجد حساب زبون/مورد مطابق',
    refused: 'اختر حساب زبون/مورد فقط',
    unread,
  },
};

type Material = Pick<MaterialPickerSelection, 'id' | 'materialNumber' | 'materialName'>;

/** Without `missing`, an empty field means all materials. */
export const materialCriterion = (missing?: string): CriterionForm<Material> => ({
  list: () => replyOf(ask('listMaterialCards'), 'materials'),
  pick: (search) => pick('material-picker', { search }),
  label: materialLabel,
  names: ({ materialName, materialNumber }) => [materialName, materialNumber],
  searched: [({ materialName }) => materialName, ({ materialNumber }) => materialNumber, materialLabel],
  texts: {
    several: 'يوجد أكثر من مادة مطابقة',
    none: 'لا توجد مادة مطابقة',
    unread: 'تعذر قراءة المواد',
    missing,
  },
});

type Group = MaterialGroupPickerSelection;

const groupLabel = ({ groupNumber, groupName }: Group) =>
  [groupNumber, groupName].filter(Boolean).join(' - ');

/** Those of the cards, and what materials name besides: a group may be typed on a material without having a card. */
async function listGroups(): Promise<Reply<readonly Group[]>> {
  const [groups, materials] = await Promise.all([
    replyOf(ask('listMaterialGroups'), 'groups'),
    replyOf(ask('listMaterialCards'), 'materials'),
  ]);
  const known = new Set(groups.value?.map(({ groupName }) => normalizeKey(groupName)));
  const named = new Map(
    materials.value?.map(({ groupName }) => [normalizeKey(groupName), cleanText(groupName)]),
  );
  const others = [...named].filter(([key]) => key !== '' && !known.has(key));
  return {
    ...groups,
    value: [
      ...(groups.value ?? []),
      ...others.map(([, groupName]) => ({ id: 0, groupNumber: '', groupName })),
    ],
  };
}

export const groupCriterion: CriterionForm<Group> = {
  list: listGroups,
  pick: (search) => pick('material-group-picker', { search }),
  label: groupLabel,
  names: ({ groupName, groupNumber }) => [groupName, groupNumber],
  searched: [({ groupName }) => groupName, ({ groupNumber }) => groupNumber, groupLabel],
  texts: {
    several: 'يوجد أكثر من مجموعة مطابقة',
    none: 'لا توجد مجموعة مطابقة',
    unread: 'تعذر قراءة المجموعات',
  },
};
