/** What the window of document patterns does with them before they are saved. */

import type { AccountCard, WarehouseCard } from '../../../contract/records.ts';
import { accountLabel } from '../../../shared/accounts/accounts.ts';
import {
  accountSlotsForGroup,
  ALL_DOCUMENT_TYPES,
  CASH_PAYMENT,
  EXCLUSIVE_PATTERN_PROPERTIES,
  isInvoicePatternGroup,
  noPatternAccounts,
  PATTERN_ACCOUNT_SLOTS,
  patternFieldsOf,
  patternName,
  type DocumentPattern,
  type DocumentPatternGroup,
} from '../../../shared/documents/document-patterns.ts';
import { INVOICE_PATTERN_PROPERTY_GROUPS } from '../../../shared/documents/invoice-properties.ts';
import { VOUCHER_PATTERN_PROPERTY_GROUPS } from '../../../shared/documents/voucher-properties.ts';
import { cardLabel, findSingleLookupMatch, normalizeKey } from '../../../shared/lookup.ts';

interface PatternProperty {
  id: string;
  label: string;
  /** Stored, and changes nothing. */
  isIdle?: true;
  /** No longer offered: who has it on can switch it off. */
  isWithdrawn?: true;
  note?: string;
}

export interface PropertyGroup {
  id: string;
  label: string;
  properties: readonly PatternProperty[];
}

export const propertyGroupsOf = (group: DocumentPatternGroup): readonly PropertyGroup[] =>
  isInvoicePatternGroup(group) ? INVOICE_PATTERN_PROPERTY_GROUPS : VOUCHER_PATTERN_PROPERTY_GROUPS;

// ── options ──────────────────────────────────────────────────────────────────────────────────────────────────

const withOrWithout = (list: readonly string[], id: string): string[] =>
  list.includes(id) ? list.filter((other) => other !== id) : [...list, id];

export function togglePatternField(pattern: DocumentPattern, id: string): Partial<DocumentPattern> {
  const isLocked = patternFieldsOf(pattern.group).some((field) => field.id === id && field.required);
  return isLocked ? {} : { visibleFields: withOrWithout(pattern.visibleFields, id) };
}

/** A cash invoice is paid in cash; and of two properties that exclude each other the one switched on last stays. */
export function togglePatternProperty(pattern: DocumentPattern, id: string): Partial<DocumentPattern> {
  const invoiceProperties = withOrWithout(pattern.invoiceProperties, id);
  const isOn = invoiceProperties.includes(id);
  const pair = EXCLUSIVE_PATTERN_PROPERTIES.find((properties) => properties.some((each) => each === id));
  const rival = isOn && pair?.find((each) => each !== id);
  return {
    invoiceProperties: invoiceProperties.filter((each) => each !== rival),
    ...(id === 'cashInvoice' && { defaultPaymentType: isOn ? CASH_PAYMENT : '' }),
  };
}

// ── references ───────────────────────────────────────────────────────────────────────────────────────────────

/** A card as a pattern names it: "131 - الصندوق". */
export interface Named {
  label: string;
  id: string;
}

export const nothingNamed: Named = { label: '', id: '' };

const findMeant = <Card extends { id: number }>(
  cards: readonly Card[],
  { label, id }: Named,
  accessors: readonly ((card: Card) => unknown)[],
): Card | null =>
  cards.find((card) => id !== '' && String(card.id) === id) ?? findSingleLookupMatch(cards, label, accessors);

export const nameAccount = (account: Pick<AccountCard, 'id' | 'accountNumber' | 'accountName'>): Named => ({
  label: accountLabel(account),
  id: String(account.id),
});

export function resolvePatternAccount(accounts: readonly AccountCard[], typed: Named): Named | null {
  const found = findMeant(accounts, typed, [
    ({ accountNumber }) => accountNumber,
    ({ accountName }) => accountName,
    accountLabel,
  ]);
  return found && nameAccount(found);
}

type WarehouseName = Pick<WarehouseCard, 'id' | 'warehouseNumber' | 'warehouseName'>;

export const nameWarehouse = ({ id, warehouseNumber, warehouseName }: WarehouseName): Named => ({
  label: cardLabel(warehouseNumber, warehouseName),
  id: String(id),
});

/** A typed text means an active one. What the pattern has named before may have been stopped since. */
export function resolvePatternWarehouse(warehouses: readonly WarehouseCard[], typed: Named): Named | null {
  const meant = warehouses.filter(({ id, isActive }) => isActive !== false || String(id) === typed.id);
  const found = findMeant(meant, typed, [
    ({ warehouseNumber }) => warehouseNumber,
    ({ warehouseName }) => warehouseName,
    (warehouse) => nameWarehouse(warehouse).label,
  ]);
  return found && nameWarehouse(found);
}

// ── saving ───────────────────────────────────────────────────────────────────────────────────────────────────

export interface CompanyCards {
  accounts: readonly AccountCard[];
  warehouses: readonly WarehouseCard[];
  currencyNames: readonly string[];
}

export interface PatternProblem {
  message: string;
  pattern: DocumentPattern;
}

/** The patterns as they are sent, or what keeps the first of them from being saved. */
export function validatePatternsForSave(
  patterns: readonly DocumentPattern[],
  cards: CompanyCards,
): { patterns: DocumentPattern[] } | { problem: PatternProblem } {
  const names = new Set<string>();
  const sent: DocumentPattern[] = [];
  for (const pattern of patterns) {
    const key = `${pattern.documentType}:${patternName(pattern).toLocaleLowerCase('ar')}`;
    const checked = names.has(key)
      ? `اسم النمط مكرر: ${patternName(pattern)}`
      : validatePatternForSave(pattern, cards);
    if (typeof checked === 'string') return { problem: { message: checked, pattern } };
    names.add(key);
    sent.push(checked);
  }
  return { patterns: sent };
}

function validatePatternForSave(pattern: DocumentPattern, cards: CompanyCards): DocumentPattern | string {
  const name = patternName(pattern);
  if (!name) return 'اسم النمط مطلوب';
  if (!ALL_DOCUMENT_TYPES.some(({ value }) => value === pattern.documentType)) {
    return `نوع النمط غير صالح: ${name}`;
  }
  const defaultCurrency = pattern.defaultCurrency.trim();
  const isCurrency = cards.currencyNames.some(
    (known) => normalizeKey(known) === normalizeKey(defaultCurrency),
  );
  if (defaultCurrency && !isCurrency) {
    return `العملة الافتراضية غير موجودة في دليل العملات: ${defaultCurrency}`;
  }

  const [accounts, accountIds] = [noPatternAccounts(), noPatternAccounts()];
  for (const { key } of accountSlotsForGroup(pattern)) {
    const label = pattern.accounts[key].trim();
    if (!label) continue;
    const account = resolvePatternAccount(cards.accounts, { label, id: pattern.accountIds[key] });
    const slotName = PATTERN_ACCOUNT_SLOTS.find((slot) => slot.key === key)!.label;
    if (!account) return `اختر ${slotName} لنمط ${name} من دليل الحسابات`;
    [accounts[key], accountIds[key]] = [account.label, account.id];
  }

  const typedWarehouse = { label: pattern.defaultWarehouse.trim(), id: pattern.defaultWarehouseId };
  const warehouse = typedWarehouse.label
    ? resolvePatternWarehouse(cards.warehouses, typedWarehouse)
    : nothingNamed;
  if (!warehouse) return `اختر المستودع الافتراضي لنمط ${name} من دليل المستودعات`;

  const fields = patternFieldsOf(pattern.group);
  const isField = (id: string) => fields.some((field) => field.id === id);
  const properties = propertyGroupsOf(pattern.group).flatMap((group) => group.properties);
  const isProperty = (id: string) => properties.some((property) => property.id === id);
  const requiredFields = fields.filter(({ required }) => required).map(({ id }) => id);
  return {
    ...pattern,
    nameAr: pattern.nameAr.trim(),
    nameEn: pattern.nameEn.trim(),
    defaultCurrency,
    defaultWarehouse: warehouse.label,
    defaultWarehouseId: warehouse.id,
    defaultCostCenter: pattern.defaultCostCenter.trim(),
    accounts,
    accountIds,
    visibleFields: [...new Set([...pattern.visibleFields.filter(isField), ...requiredFields])],
    invoiceProperties: [...new Set(pattern.invoiceProperties.filter(isProperty))],
  };
}

type PatternField = keyof DocumentPattern;

const isSameField = (name: PatternField, one: DocumentPattern, other: DocumentPattern): boolean =>
  JSON.stringify(one[name]) === JSON.stringify(other[name]);

const fieldsOf = (pattern: DocumentPattern) => Object.keys(pattern) as PatternField[];

/** Theirs, with the fields that were changed here. */
const mergePattern = (
  own: DocumentPattern,
  before: DocumentPattern,
  theirs: DocumentPattern,
): DocumentPattern => {
  const changed = fieldsOf(own).filter((name) => !isSameField(name, own, before));
  const merged = { ...theirs, ...Object.fromEntries(changed.map((name) => [name, own[name]])) };
  return JSON.stringify(merged) === JSON.stringify(theirs) ? theirs : merged;
};

type Patterns = readonly DocumentPattern[];

const findById = (patterns: Patterns, { id }: DocumentPattern) =>
  patterns.find((pattern) => pattern.id === id);

/** The first one in which both have changed the same field, each otherwise. */
export const findContested = (mine: Patterns, before: Patterns, theirs: Patterns) =>
  mine.find((own) => {
    const [was, now] = [findById(before, own), findById(theirs, own)];
    if (!was || !now || own === was) return false;
    return fieldsOf(own).some(
      (name) => !isSameField(name, own, was) && !isSameField(name, now, was) && !isSameField(name, own, now),
    );
  });

/**
 * The company's patterns as others have saved them meanwhile, with the fields that were changed in this window since `before`.
 * An edit replaces a pattern, so one that is still the same object is untouched.
 */
export function mergePatterns(mine: Patterns, before: Patterns, theirs: Patterns): DocumentPattern[] {
  const changed = mine.filter((pattern) => !before.includes(pattern));
  return [
    ...theirs
      .filter((pattern) => !findById(before, pattern) || findById(mine, pattern))
      .map((pattern) => {
        const own = findById(changed, pattern);
        return own ? mergePattern(own, findById(before, pattern) ?? pattern, pattern) : pattern;
      }),
    ...changed.filter((pattern) => !findById(theirs, pattern)),
  ];
}
