/** Saves cards of which a test names only what matters to it. */
import type { AccountCard, Currency, MaterialCard, Stamped, WarehouseCard } from '../../contract/records.ts';
import type { SaveForm } from '../../contract/saved-documents.ts';
import { saveAccountCard } from '../accounts.ts';
import { saveCurrency as saveCurrencyCard } from '../currencies.ts';
import { saveCurrencyBulletin } from '../currency-bulletins.ts';
import { saveMaterialCard } from '../materials.ts';
import { saveWarehouseCard } from '../warehouses.ts';

/** As a service answers a card: its stamp comes from the save path. */
export const unstamped = <Card extends Stamped>(card: Card): Card => ({ ...card, updatedAt: '' });

export const saveAccount = (card: Partial<SaveForm<'account-card'>>): Promise<AccountCard> =>
  saveAccountCard({
    accountNumber: '',
    accountName: '',
    parentAccountName: '',
    finalAccountName: '',
    currencyName: '',
    requireCostCenter: false,
    defaultCostCenterId: '',
    partyType: '',
    renewalDate: '',
    notes: '',
    ...card,
  });

export const saveWarehouse = (card: Partial<SaveForm<'warehouse-card'>>): Promise<WarehouseCard> =>
  saveWarehouseCard({
    warehouseNumber: '',
    warehouseName: '',
    keeperName: '',
    phone: '',
    address: '',
    notes: '',
    isActive: true,
    ...card,
  });

export const saveCurrency = (card: Partial<SaveForm<'currency'>>): Promise<Currency> =>
  saveCurrencyCard({
    currencyName: '',
    latinName: '',
    symbol: '',
    partsName: '',
    latinPartsName: '',
    partsPrecision: '100',
    rate: '1',
    isBase: false,
    ...card,
  });

/** From that day on. The currency gets a card with it. */
export const saveRate = (currencyName: string, rateDate: string, rate: number) =>
  saveCurrencyBulletin({
    rateDate,
    rows: [{ currencyName, equivalentRate: String(1 / rate), exchangeRate: String(rate) }],
  });

export const saveMaterial = (card: Partial<SaveForm<'material-card'>>): Promise<MaterialCard> =>
  saveMaterialCard({
    materialNumber: '',
    materialName: '',
    groupName: 'عام',
    unitName: 'قطعة',
    unit2Name: '',
    unit2Factor: '',
    unit3Name: '',
    unit3Factor: '',
    defaultUnit: '1',
    ...card,
  });
