/*
 * Checks the logins that a member can type for a local connector, and maps an authentication
 * profile to the kind of login it needs.
 */
import { z } from 'zod';
import type { ApiAuthenticationProfile } from '../../../contracts/connectors/definition-shape.ts';
import { singleLine } from '../../../contracts/ipc/connector-setup.ts';

/**
 * Basic authentication joins name and password with a colon, so a username such as a:b would be
 * split in the wrong place.
 */
export const CredentialSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('basic'),
    username: singleLine(256).regex(/^[^:]*$/),
    password: singleLine(1024),
  }),
  z.strictObject({ kind: z.literal('token'), token: singleLine(4096) }),
  z.strictObject({ kind: z.literal('windows'), username: singleLine(256), password: singleLine(1024) }),
]);
export type LocalConnectorCredential = z.infer<typeof CredentialSchema>;

/**
 * Two profiles can lead to one kind: bearer and api_key both give token.
 */
const CREDENTIAL_KINDS = {
  none: null,
  oauth: null,
  basic: 'basic',
  windows: 'windows',
  bearer: 'token',
  api_key: 'token',
} as const;

/** What a member is asked for; null when there is nothing to ask. */
export function credentialKind(
  kind: ApiAuthenticationProfile['kind'],
): LocalConnectorCredential['kind'] | null {
  return CREDENTIAL_KINDS[kind];
}
