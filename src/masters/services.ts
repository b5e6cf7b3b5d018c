/** Hands the saves and deletes of master data to the one road that all documents take. */
import { registerDocumentServices } from '../data/saving/document-services.ts';
import { deleteAccountCard, saveAccountCard } from './accounts.ts';
import { deletePartyCardDetails, savePartyCardDetails } from './parties.ts';
import { deleteWarehouseCard, saveWarehouseCard } from './warehouses.ts';

export function registerMasterData(): void {
  registerDocumentServices('account-card', { save: saveAccountCard, delete: deleteAccountCard });
  registerDocumentServices('party-card', { save: savePartyCardDetails, delete: deletePartyCardDetails });
  registerDocumentServices('warehouse-card', { save: saveWarehouseCard, delete: deleteWarehouseCard });
}
