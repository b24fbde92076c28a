/*
 * Checks requests and account records about the model provider that a member signs in with. The
 * requests and the account reader accept the same single provider id, and bad input ends in a
 * `DesktopContractError`. Account records are read singly or as a list, the list handing each
 * entry to the single reader.
 */
import { hasExactKeys, isPlainRecord } from '../values/records.ts';
import { DesktopContractError, desktopRequest } from './fields.ts';

const PROVIDER = 'openai';

/** Model providers with which a member signs in; there is one so far. */
export type ProviderId = typeof PROVIDER;

function parseProviderId(value: unknown): ProviderId {
  if (value !== PROVIDER) throw new DesktopContractError('Harness provider account request is invalid');
  return value;
}

export const parseHarnessProviderAccountRequest = desktopRequest({ providerId: parseProviderId });

export const parseProviderOAuthOpenAuthorizationRequest = desktopRequest({
  providerId: parseProviderId,
  // Whoever opens the address tests its form.
  authorizationUrl: (value) => {
    // Only the type and the length are settled here: 4096 characters pass, 4097 do not.
    if (typeof value !== 'string' || value === '' || value.length > 4096) {
      throw new DesktopContractError('Provider OAuth authorization request is invalid');
    }
    return value;
  },
});

export interface HarnessProviderAccount {
  readonly connected: boolean;
  readonly label: string;
  readonly providerId: ProviderId;
}

export function parseHarnessProviderAccount(value: unknown): HarnessProviderAccount {
  if (isPlainRecord(value) && hasExactKeys(value, ['connected', 'label', 'providerId'])) {
    const { connected, label, providerId } = value;
    const isLabel = typeof label === 'string' && label !== '' && label.length <= 160;
    if (typeof connected === 'boolean' && isLabel && providerId === PROVIDER) {
      // A new object is built from the three checked fields, so the caller does not hold the one
      // that was sent.
      return { connected, label, providerId };
    }
  }
  throw new DesktopContractError('Harness provider account is invalid');
}

export function parseHarnessProviderAccounts(value: unknown): readonly HarnessProviderAccount[] {
  // The cap of one matches the single provider; an empty list is valid.
  if (!Array.isArray(value) || value.length > 1) {
    throw new DesktopContractError('Harness provider accounts are invalid');
  }
  return value.map(parseHarnessProviderAccount);
}
