/** How master data is saved and deleted, on the one road that all documents take. */
import type { DocumentServices } from '../data/saving/document-services.ts';
import { deleteAccountCard, saveAccountCard } from './accounts.ts';
import { saveCurrencyBulletin } from './currency-bulletins.ts';
import { saveCurrency } from './currencies.ts';
import { deleteMaterialGroup, saveMaterialGroup } from './material-groups.ts';
import { deleteMaterialCard, saveMaterialCard } from './materials.ts';
import { deletePartyCardDetails, savePartyCardDetails } from './parties.ts';
import { deleteWarehouseCard, saveWarehouseCard } from './warehouses.ts';

export const masterDataServices = {
  'account-card': { save: saveAccountCard, delete: deleteAccountCard },
  'party-card': { save: savePartyCardDetails, delete: deletePartyCardDetails },
  'material-card': { save: saveMaterialCard, delete: deleteMaterialCard },
  'material-group': { save: saveMaterialGroup, delete: deleteMaterialGroup },
  currency: { save: saveCurrency },
  'currency-bulletin': { save: saveCurrencyBulletin },
  'warehouse-card': { save: saveWarehouseCard, delete: deleteWarehouseCard },
} satisfies Partial<DocumentServices>;
