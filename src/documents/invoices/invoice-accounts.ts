/** The account cards that an invoice names: its party's, and those of its general discounts and additions. */
import type { AccountCard } from '../../contract/records.ts';
import { refusalAt } from '../../data/saving/refused-places.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { resolveRequiredAccounts, type AccountReference } from '../../masters/resolve-references.ts';
import { isBalanceSheetAccount } from '../../shared/accounts/trial-balance.ts';
import { cardLabel } from '../../shared/lookup.ts';
import type { PreparedInvoiceAccountLine } from '../invoice-account-lines.ts';

const toStoredAccountLine = (
  line: PreparedInvoiceAccountLine,
  account: { id: number; label: string; isBesideGoods: boolean },
  counterAccount: { id: number; label: string } | null,
) => ({
  line_no: line.lineNo,
  account_id: account.id,
  account_label: account.label,
  discount_amount: line.discount,
  discount_percent: line.discountPercent,
  addition_amount: line.addition,
  addition_percent: line.additionPercent,
  statement: line.statement,
  currency_name: line.currencyName,
  equivalent_rate: line.equivalentRate,
  exchange_rate: line.exchangeRate,
  category: line.category,
  counter_account_id: counterAccount?.id ?? null,
  counter_account_label: counterAccount?.label ?? '',
  is_beside_goods: account.isBesideGoods,
});

const placeOf = ({ lineNo }: PreparedInvoiceAccountLine, field: string) => ({
  ...{ list: 'adjustmentRows', line: lineNo, field },
});

export type StoredAccountLine = ReturnType<typeof toStoredAccountLine>;

/** All in one read. Without a party the invoice is paid in cash by somebody who has no account. */
export async function resolveInvoiceAccounts(
  client: SqlServerClient,
  party: AccountReference | null,
  lines: readonly PreparedInvoiceAccountLine[],
): Promise<{ party: AccountCard | null; accountLines: StoredAccountLine[] }> {
  const references = lines.flatMap((line): AccountReference[] => [
    {
      ...{ reference: line.account, id: line.accountId, label: 'invoice adjustment account' },
      place: placeOf(line, 'account'),
    },
    ...(line.counterAccount
      ? [
          {
            ...{ reference: line.counterAccount, id: line.counterAccountId },
            label: 'invoice adjustment counter account',
            place: placeOf(line, 'counterAccount'),
          },
        ]
      : []),
  ]);
  const cards = await resolveRequiredAccounts(client, [...(party ? [party] : []), ...references]);
  const partyCard = party ? cards.shift()! : null;
  const found = cards.map((card) => ({
    id: card.id,
    label: cardLabel(card.accountNumber, card.accountName),
    isBesideGoods: isBalanceSheetAccount(card.accountNumber, card.finalAccountName),
  }));
  const next = () => found.shift()!;
  const accountLines = lines.map((line) => {
    const account = next();
    const counterAccount = line.counterAccount ? next() : null;
    if (account.id === counterAccount?.id && line.effectiveAddition > 0) {
      throw refusalAt(placeOf(line, 'counterAccount'), 'حساب الإضافة والحساب المقابل يجب أن يكونا مختلفين');
    }
    return toStoredAccountLine(line, account, counterAccount);
  });
  return { party: partyCard, accountLines };
}

/** Deleted on another desktop meanwhile, it would give way to the usual one unseen. */
export async function requireCashAccount(client: SqlServerClient, id: number): Promise<void> {
  if (!id) return;
  const { rows } = await client.query('SELECT id FROM account_cards WHERE id = $1', [id]);
  if (!rows.length)
    throw refusalAt({ field: 'cashAccount' }, 'Select cash account from the account directory');
}
