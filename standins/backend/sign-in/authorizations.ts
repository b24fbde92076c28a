import { createSecret } from '../../../main/support/bearer.ts';
import { secretsMatch } from '../../../main/support/digest.ts';
import type { Clock } from '../clock.ts';
import { refuseSignIn } from '../http/errors.ts';
import type { Account } from './accounts.ts';
import { challengeOf } from './email-links.ts';

const LIFETIME = 10 * 60 * 1000;

export const DESKTOP_SCHEMES = ['ostrel', 'ostrel-staging', 'ostrel-staging-local'] as const;
const REDIRECTS = new Set(DESKTOP_SCHEMES.map((scheme) => `${scheme}://auth/callback`));

/** What the desktop asked for when it opened the browser. */
export interface AuthorizationRequest {
  readonly clientId: string;
  readonly redirectUri: string;
  readonly state: string;
  readonly challenge: string;
}

interface Grant extends AuthorizationRequest {
  readonly account: Account;
  readonly expiresAt: number;
}

/** Reads the request. Null means that it names no client or way back that can be trusted with an answer. */
export function readAuthorizationRequest(
  query: URLSearchParams,
  clientId: string,
): { readonly request: AuthorizationRequest; readonly error: string | null } | null {
  const value = (name: string) => (query.getAll(name).length === 1 ? (query.get(name) ?? '') : '');
  const request = {
    clientId: value('client_id').toLowerCase(),
    redirectUri: value('redirect_uri'),
    state: value('state'),
    challenge: value('code_challenge'),
  };
  if (request.clientId !== clientId || !REDIRECTS.has(request.redirectUri)) return null;
  if (!/^[\w-]{32,128}$/.test(request.state)) return null;
  let error: string | null = null;
  if (value('response_type') !== 'code') error = 'unsupported_response_type';
  else if (value('scope') !== 'email') error = 'invalid_scope';
  else if (value('code_challenge_method') !== 'S256' || !/^[\w-]{43}$/.test(request.challenge)) {
    error = 'invalid_request';
  }
  return { request, error };
}

export function callbackLink(
  request: AuthorizationRequest,
  answer: Readonly<Record<string, string>>,
): string {
  return `${request.redirectUri}?${new URLSearchParams({ ...answer, state: request.state }).toString()}`;
}

/** Authorization codes. They live in memory only: after a restart the member signs in again. */
export class AuthorizationCodes {
  readonly #clock: Clock;
  readonly #grants = new Map<string, Grant>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  issue(request: AuthorizationRequest, account: Account): string {
    for (const [code, { expiresAt }] of this.#grants) {
      if (expiresAt <= this.#clock.now()) this.#grants.delete(code);
    }
    const code = createSecret();
    this.#grants.set(code, { ...request, account, expiresAt: this.#clock.now() + LIFETIME });
    return code;
  }

  /** Redeems a code for the account that granted it. The first try uses it up, right or wrong. */
  redeem(form: URLSearchParams): Account {
    const code = form.get('code') ?? '';
    const grant = this.#grants.get(code);
    this.#grants.delete(code);
    if (
      !grant ||
      grant.expiresAt <= this.#clock.now() ||
      grant.clientId !== form.get('client_id')?.toLowerCase() ||
      grant.redirectUri !== form.get('redirect_uri') ||
      !secretsMatch(challengeOf(form.get('code_verifier') ?? ''), grant.challenge)
    ) {
      throw refuseSignIn(400, 'invalid_grant', 'The authorization code is not valid.');
    }
    return grant.account;
  }
}
