/** Who saves and deletes each kind of record. */
import type { DocumentServices } from '../data/saving/document-services.ts';
import { documentServices } from '../documents/services.ts';
import { masterDataServices } from '../masters/services.ts';
import { companySettingServices } from '../settings/company-settings.ts';

export const services: DocumentServices = {
  ...companySettingServices,
  ...masterDataServices,
  ...documentServices,
};
