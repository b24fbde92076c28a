/*
 * Issues tokens for sessions and finds the claims behind a token. One map from digest to claims
 * holds all the state: requests look it up by digest, while session calls search it by session id.
 * Changing a session puts new claims under the old digest, so the token in the agent's environment
 * stays valid. Expired entries are removed when a capability is issued or a snapshot updated, and
 * authorizing checks the time itself.
 */
import {
  AgentDataBrokerError,
  DATA_CAPABILITY_PREFIX,
  type AgentDataBrokerLimits,
} from '../../contracts/agents/data-broker.ts';
import type { BrokerSnapshot, ProjectionStatus } from '../../contracts/agents/data-queries.ts';
import {
  assertLocalDataScope,
  assertOpaqueId,
  scopesEqual,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { createSecret, isSecret } from '../../support/bearer.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { sha256 } from '../../support/digest.ts';

/** What a token stands for. Replaced whole, so a running request keeps the snapshot it was authorized for. */
export interface CapabilityClaims {
  readonly scope: LocalDataScope;
  readonly localSessionId: string;
  readonly snapshot: BrokerSnapshot;
  readonly expiresAtEpochMilliseconds: number;
}

/**
 * Has no expiry on purpose: when it is merged into existing claims, theirs survives.
 */
export type SessionBinding = Omit<CapabilityClaims, 'expiresAtEpochMilliseconds'>;

interface RegistryOptions {
  readonly limits: AgentDataBrokerLimits;
  readonly now?: Clock | undefined;
}

/** One short-lived capability for each session, in memory only. Of a token only its digest is kept. */
export class LocalCapabilityRegistry {
  readonly #limits: AgentDataBrokerLimits;
  readonly #now: Clock;
  readonly #claimsByDigest = new Map<string, CapabilityClaims>();

  constructor({ limits, now = systemClock }: RegistryOptions) {
    this.#limits = limits;
    this.#now = now;
  }

  /** Replaces the capability that the session had. */
  issue(binding: SessionBinding): { readonly token: string; readonly expiresAtEpochMilliseconds: number } {
    assertLocalDataScope(binding.scope);
    assertOpaqueId(binding.localSessionId, 'localSessionId');
    this.#purgeExpired();
    // The session's old capability goes before the count is tested. With a limit of 4 and four
    // live sessions, reopening one of them leaves 3 and succeeds, while a fifth session is
    // refused.
    this.revokeSession(binding.localSessionId);
    if (this.#claimsByDigest.size >= this.#limits.maximumCapabilities)
      throw new AgentDataBrokerError('resource_exhausted');
    const token = createSecret(DATA_CAPABILITY_PREFIX);
    const expiresAtEpochMilliseconds = this.#newExpiry();
    this.#claimsByDigest.set(digestOf(token), { ...binding, expiresAtEpochMilliseconds });
    return { token, expiresAtEpochMilliseconds };
  }

  /** Tells nothing of why a token is refused. */
  authorize(token: string | undefined): CapabilityClaims {
    const isWellFormed = token !== undefined && isSecret(token, DATA_CAPABILITY_PREFIX);
    const claims = isWellFormed ? this.#claimsByDigest.get(digestOf(token)) : undefined;
    // An expiry equal to the present time counts as expired, just as in the purge: 5000 is refused
    // at 5000 and accepted at 4999.
    if (claims && claims.expiresAtEpochMilliseconds > this.#now()) return claims;
    throw new AgentDataBrokerError('unauthenticated');
  }

  updateSessionSnapshot(binding: SessionBinding): void {
    // Purging first makes an expired session fail below as unauthenticated, since an update must
    // not prolong it.
    this.#purgeExpired();
    this.#rebind(binding);
  }

  /** Also revives a capability that ran out while the computer slept: its engine still holds the token. */
  renewSessionSnapshot(binding: SessionBinding): number {
    // Expired entries are not purged here, which is what makes the revival possible. It works only
    // until an issue or update for some other session has purged them.
    const expiresAtEpochMilliseconds = this.#newExpiry();
    this.#rebind({ ...binding, expiresAtEpochMilliseconds });
    return expiresAtEpochMilliseconds;
  }

  setSessionStatus(localSessionId: string, status: ProjectionStatus): void {
    const [, claims] = this.#find(localSessionId) ?? [];
    // Passes the full claims back, so scope and expiry stay as they were. An unknown session is no
    // error here, unlike in an update or renewal.
    if (claims) this.#rebind({ ...claims, snapshot: { ...claims.snapshot, status } });
  }

  revokeSession(localSessionId: string): void {
    const [digest] = this.#find(localSessionId) ?? [];
    if (digest !== undefined) this.#claimsByDigest.delete(digest);
  }

  revokeAll(): void {
    this.#claimsByDigest.clear();
  }

  #rebind(changes: SessionBinding & Partial<CapabilityClaims>): void {
    const found = this.#find(changes.localSessionId);
    // A session cannot move to another scope: its token would then open data it was not issued
    // for. That needs a newly issued capability.
    if (!found || !scopesEqual(found[1].scope, changes.scope))
      throw new AgentDataBrokerError('unauthenticated');
    // Later fields win. An update brings no expiry and keeps the old one, while a renewal brings
    // its own.
    this.#claimsByDigest.set(found[0], { ...found[1], ...changes });
  }

  #find(localSessionId: string): [string, CapabilityClaims] | undefined {
    // Walks the map, whose size the capability limit bounds. The first hit is the only one,
    // because issuing revokes the session's previous entry.
    return this.#claimsByDigest.entries().find(([, claims]) => claims.localSessionId === localSessionId);
  }

  #newExpiry(): number {
    return this.#now() + this.#limits.maximumCapabilityLifetimeMilliseconds;
  }

  #purgeExpired(): void {
    const now = this.#now();
    for (const [digest, claims] of this.#claimsByDigest) {
      if (claims.expiresAtEpochMilliseconds <= now) this.#claimsByDigest.delete(digest);
    }
  }
}

function digestOf(token: string): string {
  // Issuing and authorizing must build the same text, or no token would be found again. The zero
  // character separates the fixed label from the token.
  return sha256(`ostrel-data-capability\0${token}`);
}
