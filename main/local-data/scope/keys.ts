import { assertLocalDataScope, assertUuid, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { sha256 } from '../../support/digest.ts';

// Folders and stored scopes bear these keys, so that a path tells nobody whose data it holds.

export function localDataScopeKey(scope: LocalDataScope): string {
  assertLocalDataScope(scope);
  return labelledKey('ostrel-local-data-scope', scope.accountId, scope.organizationId);
}

export function localAccountStorageKey(accountId: string): string {
  assertUuid(accountId, 'accountId');
  return labelledKey('ostrel-local-data-account', accountId);
}

export function localOrganizationStorageKey(organizationId: string): string {
  assertUuid(organizationId, 'organizationId');
  return labelledKey('ostrel-local-data-organization', organizationId);
}

/** The label keeps keys of one kind from ever being keys of another. */
export function labelledKey(label: string, ...ids: readonly string[]): string {
  return sha256([label, ...ids.map((id) => id.toLowerCase())].join('\0'));
}
