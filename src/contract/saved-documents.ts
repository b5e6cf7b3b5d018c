/**
 * What a window sends to save each kind, and what the kind's service answers. Requests, handlers and services take their
 * types from here: a wrong pair, a field left out or a missing service doesn't compile.
 */
import type {
  DocumentKind,
  documentKinds,
  JournalVoucherType,
  voucherTypes,
} from '../shared/documents/document-kinds.ts';
import { withArgument, type BridgeResult, type RequestForm } from './forms.ts';
import type { DeletedInvoice, InvoiceForm, SavedInvoice } from './invoice-records.ts';
import type { DeletedEntry, JournalEntryForm, OpeningEntryForm, SavedEntry } from './journal-records.ts';
import type {
  DeletedManufacturingBom,
  DeletedManufacturingOperation,
  ManufacturingBomForm,
  ManufacturingOperationForm,
  SavedManufacturingBom,
  SavedManufacturingOperation,
} from './manufacturing-records.ts';
import type { ManufacturingOrderForm, SavedManufacturingOrder } from './production-records.ts';
import type {
  AccountCard,
  CardForm,
  Currency,
  CurrencyBulletin,
  CurrencyBulletinRow,
  MaterialCard,
  MaterialGroup,
  PartyDetails,
  Stamped,
  WarehouseCard,
} from './records.ts';
import type {
  BeginningInventoryForm,
  DeletedBeginningInventory,
  DeletedTransfer,
  SavedBeginningInventory,
  SavedTransfer,
  TransferForm,
} from './stock-document-records.ts';

interface Saving {
  form: object;
  saved: object;
  /** Left out where a kind can't be deleted. */
  deleted?: object;
}

export interface SavedBulletin {
  /** The day. */
  id: string;
  rateDate: string;
  savedCount: number;
  rows: CurrencyBulletinRow[];
}

interface SavingOfInvoices {
  form: InvoiceForm;
  saved: SavedInvoice;
  deleted: DeletedInvoice;
}

type EveryKind<Rows extends Record<DocumentKind, Saving>> = Rows;

export type SavedDocuments = EveryKind<{
  'account-card': {
    form: CardForm<AccountCard, 'defaultCostCenter'>;
    saved: AccountCard;
    deleted: { accountNumber: string };
  };
  'party-card': {
    form: Omit<PartyDetails, 'id' | 'accountId' | 'syncState' | keyof Stamped> & {
      accountId: number | string;
    };
    saved: Omit<PartyDetails, 'syncState'>;
    deleted: { id: number; accountId: number; accountNumber: string; accountName: string };
  };
  'warehouse-card': {
    form: CardForm<WarehouseCard>;
    saved: WarehouseCard;
    deleted: { warehouseNumber: string };
  };
  'company-setting': {
    form: { settingKey: string; settingValue: object | null };
    saved: { id: string; settingKey: string; settingValue: object };
  };

  'material-card': {
    form: CardForm<MaterialCard, 'barcodes'>;
    saved: MaterialCard;
    deleted: { materialNumber: string };
  };
  'material-group': {
    form: CardForm<MaterialGroup>;
    saved: MaterialGroup;
    deleted: { groupNumber: string };
  };
  currency: {
    /** The exchange rate beside the card's equivalent rate, where that one was typed. */
    form: CardForm<Currency, 'exchangeRate'> & {
      exchangeRate?: string;
      /** Nobody has typed its rates: those that stand meanwhile stay. */
      keepsRates?: boolean;
    };
    saved: Currency;
  };
  'currency-bulletin': { form: CurrencyBulletin & { id?: string }; saved: SavedBulletin };

  'purchase-invoice': SavingOfInvoices;
  'sales-invoice': SavingOfInvoices;
  'return-purchase-invoice': SavingOfInvoices;
  'return-sales-invoice': SavingOfInvoices;

  'journal-entry': { form: JournalEntryForm; saved: SavedEntry; deleted: DeletedEntry };
  'opening-entry': { form: OpeningEntryForm; saved: SavedEntry; deleted: DeletedEntry };

  'transfer-operation': { form: TransferForm; saved: SavedTransfer; deleted: DeletedTransfer };
  'beginning-inventory': {
    form: BeginningInventoryForm;
    saved: SavedBeginningInventory;
    deleted: DeletedBeginningInventory;
  };
  'manufacturing-operation': {
    form: ManufacturingOperationForm;
    saved: SavedManufacturingOperation;
    deleted: DeletedManufacturingOperation;
  };
  'manufacturing-bom': {
    form: ManufacturingBomForm;
    saved: SavedManufacturingBom;
    deleted: DeletedManufacturingBom;
  };
  'manufacturing-order': { form: ManufacturingOrderForm; saved: SavedManufacturingOrder };
}>;

export type SavedKind = DocumentKind;
export type DeletedKind = {
  [Kind in SavedKind]: SavedDocuments[Kind] extends { deleted: object } ? Kind : never;
}[SavedKind];

/** Never set: it keeps kinds apart whose records are alike, as those of the four invoices are. */
interface Of<Kind> {
  ofKind?: Kind;
}

/** Of records that others may have changed since they were read. */
export type StampedKind = {
  [Kind in SavedKind]: (typeof documentKinds)[Kind] extends { lastSaveWins: true } ? never : Kind;
}[SavedKind];

/** A save without the stamp of what was read overwrites whatever is stored. */
export type SaveForm<Kind extends SavedKind> = SavedDocuments[Kind]['form'] &
  Of<Kind> &
  (Kind extends StampedKind ? Partial<Stamped> : object);
export type Saved<Kind extends SavedKind> = SavedDocuments[Kind]['saved'] & Of<Kind>;
export type Deleted<Kind extends DeletedKind> = SavedDocuments[Kind]['deleted'] & Of<Kind>;

type Names<Kind extends SavedKind> = (typeof documentKinds)[Kind];

/** The answer of a save or delete: the record under the key of its kind, and for documents its fields beside it. */
export type Mutation<Kind extends SavedKind, Item> = Record<Names<Kind>['responseKey'], Item> &
  (Names<Kind> extends { answersAlone: true } ? object : Item) &
  Of<Kind> & { queued: false; offline: false };

/** What the save path answers: the record as the service has stored it, with its stamp. */
export type SavedAnswer<Kind extends SavedKind> = Mutation<
  Kind,
  Saved<Kind> & (Kind extends StampedKind ? Stamped : object)
>;

export const saves = <Kind extends SavedKind>() =>
  withArgument<SaveForm<Kind>, BridgeResult<SavedAnswer<Kind>>>();

/** By its id alone it is deleted whatever is stored; with the stamp of what was read, not over what others have saved. */
export type RecordToDelete = number | string | ({ id: number | string } & Partial<Stamped>);

export const deletes = <Kind extends DeletedKind>() =>
  withArgument<RecordToDelete, BridgeResult<Mutation<Kind, Deleted<Kind>>>>();

type Named<Column extends string, Kind extends SavedKind> =
  Names<Kind> extends Record<Column, infer Name extends string> ? Name : never;

/** Under the names that the table of kinds gives them, so that nobody saves one kind by the request of another. */
export type RequestsOfKinds = {
  [Kind in SavedKind as Named<'saves', Kind>]: ReturnType<typeof saves<Kind>>;
} & {
  [Kind in DeletedKind as Named<'deletes', Kind>]: ReturnType<typeof deletes<Kind>>;
} & {
  [Kind in SavedKind as Named<'lists', Kind>]: AnyRequest;
} & RequestsOfVouchers &
  Record<Opening, AnyRequest>;

type AnyRequest = RequestForm<never, unknown>;
type VoucherNames = (typeof voucherTypes)[JournalVoucherType];
type Opening = (Extract<(typeof documentKinds)[DocumentKind], { opens: string }> | VoucherNames)['opens'];

type RequestsOfVouchers = Record<VoucherNames['saves'], ReturnType<typeof saves<'journal-entry'>>> &
  Record<VoucherNames['deletes'], ReturnType<typeof deletes<'journal-entry'>>>;
