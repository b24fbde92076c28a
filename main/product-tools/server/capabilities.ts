/*
 * Issues, renews and checks the bearer tokens of local sessions, held in one in-memory map from
 * token digest to context. `issue` hands the token out once; `authorize` hashes what a request
 * brings and looks it up, and `renewSession` moves the expiry without a new token. An entry is not
 * removed when it expires, but at the next successful `issue` or by `revokeAll`.
 */
import { randomUUID } from 'node:crypto';
import type { ProductMcpToolName } from '../../contracts/agents/product-tools.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { createSecret, isSecret } from '../../support/bearer.ts';
import { sha256 } from '../../support/digest.ts';
import { ProductMcpTransportError } from '../errors.ts';

export const BEARER_PREFIX = 'opm1_';
export const MAX_CAPABILITY_LIFETIME_SECONDS = 900;
/**
 * The session being opened does not count, as its old entry is dropped first, so the map holds 256
 * at most.
 */
const MAX_CAPABILITIES = 256;

interface ApplicationSession {
  readonly localSessionId: string;
  readonly organizationId: string;
  readonly actorUserId: string;
}

/** What a bearer token stands for. */
export interface CapabilityContext extends ApplicationSession {
  readonly capabilityId: string;
  readonly issuedAtSeconds: number;
  readonly expiresAtSeconds: number;
  readonly allowedTools: readonly ProductMcpToolName[];
}

export interface SessionLease {
  readonly applicationSession: ApplicationSession;
  readonly lifetimeSeconds: number;
}

const digestOf = (token: string) => sha256(`ostrel product capability\0${token}`);

/** One bearer capability for each local session. Only a token's digest is kept. */
export class ProductMcpCapabilityRegistry {
  readonly #nowEpochSeconds: () => number;
  readonly #byDigest = new Map<string, CapabilityContext>();

  constructor(nowEpochSeconds: () => number) {
    this.#nowEpochSeconds = nowEpochSeconds;
  }

  /** Replaces the session's earlier capability, which stays valid if this fails. */
  issue(lease: SessionLease, allowedTools: readonly ProductMcpToolName[]) {
    // May throw for a bad lifetime, so it runs before the map is touched.
    const term = this.#term(lease);
    const { localSessionId } = lease.applicationSession;
    // Expired entries of other sessions go here too, so an expired capability can be renewed only
    // until some session is next issued one.
    const kept = [...this.#byDigest].filter(
      ([, held]) => held.localSessionId !== localSessionId && held.expiresAtSeconds > term.issuedAtSeconds,
    );
    if (kept.length >= MAX_CAPABILITIES) throw new ProductMcpTransportError('resource_exhausted');
    this.#byDigest.clear();
    for (const [digest, held] of kept) this.#byDigest.set(digest, held);
    const bearerToken = createSecret(BEARER_PREFIX);
    this.#byDigest.set(digestOf(bearerToken), {
      ...lease.applicationSession,
      ...term,
      capabilityId: randomUUID(),
      allowedTools: [...allowedTools],
    });
    return { bearerToken, expiresAtEpochSeconds: term.expiresAtSeconds };
  }

  /** Keeps the token. An expired capability can be renewed (the computer slept); a revoked one cannot. */
  renewSession(lease: SessionLease): number {
    const term = this.#term(lease);
    const { localSessionId, organizationId, actorUserId } = lease.applicationSession;
    // One session has one entry at most, so the first match decides, and a different organization
    // or user ends in the refusal.
    for (const [digest, held] of this.#byDigest) {
      if (held.localSessionId !== localSessionId) continue;
      if (held.organizationId !== organizationId || held.actorUserId !== actorUserId) break;
      // `capabilityId` and `allowedTools` stay, so a running call can still be cancelled after a
      // renewal.
      this.#byDigest.set(digest, { ...held, ...term });
      return term.expiresAtSeconds;
    }
    throw new ProductMcpTransportError('unauthenticated');
  }

  /** The refusal never tells which check failed. */
  authorize(token: string | undefined): CapabilityContext {
    const held =
      token !== undefined && isSecret(token, BEARER_PREFIX) ? this.#byDigest.get(digestOf(token)) : undefined;
    // The last second is excluded: issued at 1000 for 900 seconds, a token works at 1899 and fails
    // at 1900.
    if (held && held.expiresAtSeconds > this.#nowEpochSeconds()) return held;
    throw new ProductMcpTransportError('unauthenticated');
  }

  revokeAll(): void {
    this.#byDigest.clear();
  }

  #term({ lifetimeSeconds }: SessionLease) {
    if (!isWholeNumberWithin(lifetimeSeconds, 1, MAX_CAPABILITY_LIFETIME_SECONDS)) {
      throw new RangeError('Product MCP capability lifetime is outside its configured bound.');
    }
    const issuedAtSeconds = this.#nowEpochSeconds();
    return { issuedAtSeconds, expiresAtSeconds: issuedAtSeconds + lifetimeSeconds };
  }
}
