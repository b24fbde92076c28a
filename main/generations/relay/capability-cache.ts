import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import type { GatewayAudience, GatewayCapabilityPair } from '../gateway/capability-client.ts';
import type { RelayAccess } from './call.ts';
import type { RelayOptions } from './options.ts';

const EXPIRY_MARGIN_SECONDS = 30;
const REFRESH_DEADLINE_MS = 10_000;
const MAX_RENEWAL_ROUNDS = 3;

type CacheOptions = Pick<RelayOptions, 'initialCapabilities' | 'issueCapabilities' | 'now'>;

/** The gateway capabilities of one relay, renewed shortly before they expire by one refresh that all requests share. */
export class GatewayCapabilityCache {
  readonly #options: CacheOptions;
  readonly #access: RelayAccess;
  #pair: GatewayCapabilityPair | null;
  /** Raised by `invalidate`, so that a refresh which began before it installs nothing. */
  #epoch = 0;
  #refresh: Promise<GatewayCapabilityPair> | undefined;

  constructor(options: CacheOptions, access: RelayAccess) {
    this.#options = options;
    this.#access = access;
    this.#pair = options.initialCapabilities;
  }

  async obtain(audience: GatewayAudience): Promise<GatewayCapabilityPair> {
    for (let round = 0; round < MAX_RENEWAL_ROUNDS; round++) {
      this.#access.assertAuthorized();
      if (this.#pair && this.#lasts(this.#pair, audience, EXPIRY_MARGIN_SECONDS)) return this.#pair;
      this.#refresh ??= this.#issue(audience).finally(() => (this.#refresh = undefined));
      const pair = await this.#refresh;
      this.#access.assertAuthorized();
      // A refresh that a model call started brings no connector capability.
      if (this.holds(pair) && pair[audience] !== null) return pair;
    }
    throw new CapabilityFailure('unavailable');
  }

  holds(pair: GatewayCapabilityPair): boolean {
    return this.#pair === pair;
  }

  /** Forgets a pair that the gateway refused, unless another request has replaced it already. */
  drop(pair: GatewayCapabilityPair): void {
    if (this.holds(pair)) this.#pair = null;
  }

  invalidate(): void {
    this.#pair = null;
    this.#epoch += 1;
  }

  async #issue(audience: GatewayAudience): Promise<GatewayCapabilityPair> {
    const epoch = this.#epoch;
    const signal = deadlineSignal(REFRESH_DEADLINE_MS, [this.#access.signal]);
    const pair = await this.#options.issueCapabilities(signal, audience);
    this.#access.assertAuthorized();
    if (!this.#lasts(pair, audience, 0)) throw new CapabilityFailure('session_expired');
    if (epoch === this.#epoch) this.#pair = pair;
    return pair;
  }

  #lasts(pair: GatewayCapabilityPair, audience: GatewayAudience, seconds: number): boolean {
    const until = Math.floor(this.#options.now() / 1000) + seconds;
    return [pair.llm, pair[audience]].every((held) => held !== null && held.expiresAtSeconds > until);
  }
}
