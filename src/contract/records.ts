/** Records that more than one family of requests or events carries. A family's own records stand in its own file. */

/** What several desktops may change: every document and every card. */
export interface Stamped {
  /**
   * When the server last wrote it, with all digits. A save that brings this back is refused when somebody else has saved
   * the record since.
   */
  updatedAt: string;
}

/** One company file of the catalog. `database` is its identity. */
export interface CompanyFile {
  name: string;
  file: string;
  database: string;
  provider: string;
  currencyName?: string;
}

export interface FileYear {
  /** That of its last day. */
  yearCode: string;
  dateFrom: string;
  dateTo: string;
  isEnded: boolean;
  /** The file in which the work goes on, once the year was ended. */
  nextFile: string;
  nextDatabase: string;
  /** Empty where no year's end has made the file. */
  previousDatabase: string;
}

/** What windows know of a user. */
export interface UserSummary {
  /** Null: signed in offline, where only the name is known. */
  id: number | null;
  username: string;
  displayName: string;
  isAdmin: boolean;
  isActive: boolean;
}

/**
 * A record as its card window sends it: the whole record, for a save writes every field. Only what the service works out
 * itself is left out. A new record has no id yet.
 */
export type CardForm<Card extends { id: number }, WorkedOut extends keyof Card = never> = Omit<
  Card,
  'id' | keyof Stamped | WorkedOut
> & { id?: number | string | null };

export interface AccountCard extends Stamped {
  id: number;
  accountNumber: string;
  accountName: string;
  parentAccountName: string;
  finalAccountName: string;
  currencyName: string;
  requireCostCenter: boolean;
  defaultCostCenterId: number | '';
  /** Code and name of the default cost centre, for display. */
  defaultCostCenter: string;
  partyType: string;
  renewalDate: string;
  notes: string;
}

/** What a customer or supplier has beside its account. */
export interface PartyDetails extends Stamped {
  /** The account's. */
  id: number;
  accountId: number;
  phone: string;
  address: string;
  taxNumber: string;
  currencyName: string;
  notes: string;
  syncState: 'synced';
}

export type CostCenterType = 'main' | 'child' | 'distribution' | 'aggregate';

export interface CostCenter extends Stamped {
  id: number;
  centerCode: string;
  centerName: string;
  latinName: string;
  parentId: number | '';
  parentName: string;
  centerType: CostCenterType;
  notes: string;
  isActive: boolean;
}

export interface MaterialCard extends Stamped {
  id: number;
  materialNumber: string;
  materialName: string;
  groupName: string;
  unitName: string;
  unit2Name: string;
  unit2Factor: string;
  unit3Name: string;
  unit3Factor: string;
  /** "1", "2" or "3". */
  defaultUnit: string;
  barcodes: string[];
}

export interface MaterialGroup extends Stamped {
  id: number;
  groupNumber: string;
  groupName: string;
  parentGroupName: string;
}

export interface WarehouseCard extends Stamped {
  id: number;
  warehouseNumber: string;
  warehouseName: string;
  keeperName: string;
  phone: string;
  address: string;
  notes: string;
  isActive: boolean;
}

export interface Currency {
  id: number;
  currencyName: string;
  latinName: string;
  symbol: string;
  partsName: string;
  latinPartsName: string;
  partsPrecision: string;
  /** Today's: units of the currency for one unit of the base currency, with 10 decimals. Empty where none is known yet. */
  rate: string;
  /** Base units for one unit, as somebody typed it: worked out from a weak currency's `rate`, 15000 is 14999.9925. */
  exchangeRate: string;
  isBase: boolean;
}

export interface CurrencyBulletinRow {
  /** Null in the sheet of a day. */
  id: number | null;
  currencyId: number | null;
  currencyName: string;
  /** Its rates are 1 and stay so. */
  isBase: boolean;
  rateDate: string;
  /** With 10 decimals. Empty where none is known by that day. */
  equivalentRate: string;
  exchangeRate: string;
}

export interface CurrencyBulletin {
  rateDate: string;
  /** A currency that the company has, by its id or name, or a new one. */
  rows: readonly {
    currencyId?: number | string | null;
    currencyName?: string;
    equivalentRate: string;
    exchangeRate: string;
  }[];
}

export interface CurrencyRateAnswer {
  currencyName: string;
  baseCurrencyName: string;
  rateDate: string;
  equivalentRate: number;
  exchangeRate: number;
  /** `base-currency`, or where a dated rate comes from. */
  source: string;
}
