/** How master data is saved and deleted, on the one road that all documents take. */
import type { DocumentServices } from '../data/saving/document-services.ts';
import { deleteAccountCard, saveAccountCard } from './accounts.ts';
import { saveCurrencyBulletin } from './currency-bulletins.ts';
import { saveCurrency } from './currencies.ts';
import { deletePartyCardDetails, savePartyCardDetails } from './parties.ts';
import { deleteWarehouseCard, saveWarehouseCard } from './warehouses.ts';

export const masterDataServices = {
  'account-card': { save: saveAccountCard, delete: deleteAccountCard },
  'party-card': { save: savePartyCardDetails, delete: deletePartyCardDetails },
  currency: { save: saveCurrency },
  'currency-bulletin': { save: saveCurrencyBulletin },
  'warehouse-card': { save: saveWarehouseCard, delete: deleteWarehouseCard },
} satisfies Partial<DocumentServices>;
