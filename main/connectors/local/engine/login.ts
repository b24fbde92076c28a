/*
 * Turns a connector's authentication profile and a credential into the login a call uses: what
 * goes into the API request, and a Windows login where there is one. A shared secret is first
 * reshaped into a member's credential, so both kinds of login follow the same rules.
 */
import type { ApiAuthenticationProfile } from '../../../contracts/connectors/definition-shape.ts';
import type { SharedLoginSecret } from '../../../repositories/local-connectors.ts';
import type { ApiAuthentication } from '../../api/login.ts';
import { credentialKind, type LocalConnectorCredential } from '../credentials/credential.ts';
import type { WindowsLogin } from '../network/ntlm.ts';

export interface CallLogin {
  readonly api: ApiAuthentication;
  readonly windowsLogin: WindowsLogin | null;
}

/** Null when the connector needs a login and the credential is not of its kind. */
export function callLogin(
  profile: ApiAuthenticationProfile,
  credential: LocalConnectorCredential | null,
): CallLogin | null {
  if (profile.kind === 'none') return { api: { kind: 'none' }, windowsLogin: null };
  if (credential === null || credential.kind !== credentialKind(profile.kind)) return null;
  // The request itself carries no secret here; the credential travels in `windowsLogin`.
  if (credential.kind === 'windows') return { api: { kind: 'transport' }, windowsLogin: credential };
  if (credential.kind === 'basic') return { api: { ...credential, kind: 'basic' }, windowsLogin: null };
  const { token } = credential;
  // An API key is stored as a plain token, and the profile supplies the remaining settings.
  const api: ApiAuthentication =
    profile.kind === 'api_key' ? { ...profile, value: token } : { kind: 'bearer', token };
  return { api, windowsLogin: null };
}

export function sharedAuthentication(
  profile: ApiAuthenticationProfile,
  secret: SharedLoginSecret,
): CallLogin | null {
  // Compared with the profile directly, because bearer and API key secrets both become `token`
  // credentials below and could no longer be told apart.
  if (secret.kind !== profile.kind) return null;
  if (secret.kind === 'api_key') return callLogin(profile, { kind: 'token', token: secret.value });
  return callLogin(profile, secret.kind === 'bearer' ? { kind: 'token', token: secret.token } : secret);
}
