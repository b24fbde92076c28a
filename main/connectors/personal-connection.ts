import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { IntegrationCatalogEntry } from '../governance/catalogue.ts';

type Entry = Pick<IntegrationCatalogEntry, 'id' | 'connection'>;

/** The member's own connection to a cloud connector, as commands name it. */
export function personalConnection({ connection }: Entry) {
  const { personalConnectionId: connectionId, personalConnectionRevision: expectedRevision } = connection;
  return connectionId === null || expectedRevision === null ? undefined : { connectionId, expectedRevision };
}

/** Whose authorization it is, and which connection it renews if there is one. */
export function authorizationTarget({ organizationId, accountId }: LocalDataScope, entry: Entry) {
  const reconnect = personalConnection(entry);
  return {
    organizationId,
    serverId: entry.id,
    owner: { mode: 'user_connection', userId: accountId },
    ...(reconnect && { reconnect }),
  } as const;
}
