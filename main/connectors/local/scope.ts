import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';

/** Whose logins, network sessions and reports these are. */
export interface CredentialScope {
  readonly userId: string;
  readonly organizationId: string;
}

export function credentialScope({ accountId, organizationId }: LocalDataScope): CredentialScope {
  return { userId: accountId, organizationId };
}

/** All keys of an account begin with `accountPrefix`. */
export function connectorKey({ userId, organizationId }: CredentialScope, serverId: string): string {
  return `${accountPrefix(userId)}${organizationId}:${serverId}`;
}

export function accountPrefix(userId: string): string {
  return `${userId}:`;
}
