/** Where an account's and an organization's data lies on this device. */
export { localAccountStorageKey, localDataScopeKey, localOrganizationStorageKey } from './scope/keys.ts';
export {
  cacheDatabaseName,
  organizationDirectories,
  prepareOrganizationCacheLocation,
} from './scope/folders.ts';
export type { OrganizationCacheLocation, ScopeLocation } from './scope/folders.ts';
