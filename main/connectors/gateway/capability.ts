/*
 * Keeps issued capabilities in a weak map keyed by the activation object, so an entry lasts no
 * longer than that object. A request for a token is answered from the map while enough time is
 * left. Otherwise it goes through renewal, which asks the issuer and stores the answer.
 */
import type { Clock } from '../../support/clock.ts';

const MCP_CAPABILITY_REUSE_MARGIN_SECONDS = 30;

export interface McpCapability {
  readonly token: string;
  readonly expiresAtSeconds: number;
}

/** Holds one gateway capability for each activation of a scope, and never beyond it. */
export class McpCapabilityReuse<Activation extends object> {
  readonly #held = new WeakMap<Activation, McpCapability>();
  readonly #issue: (activation: Activation, signal: AbortSignal) => Promise<McpCapability>;
  readonly #now: Clock;

  constructor(issue: (activation: Activation, signal: AbortSignal) => Promise<McpCapability>, now: Clock) {
    this.#issue = issue;
    this.#now = now;
  }

  async token(activation: Activation, signal: AbortSignal): Promise<string> {
    const held = this.#held.get(activation);
    // With an expiry of 100, second 69 still reuses the token (99 < 100) and second 70 renews it.
    const neededUntil = Math.floor(this.#now() / 1000) + MCP_CAPABILITY_REUSE_MARGIN_SECONDS;
    return held && neededUntil < held.expiresAtSeconds ? held.token : this.renew(activation, signal);
  }

  async renew(activation: Activation, signal: AbortSignal): Promise<string> {
    // Dropped before the issuer is asked, so a failed renewal leaves no old token to be reused.
    this.#held.delete(activation);
    const issued = await this.#issue(activation, signal);
    this.#held.set(activation, issued);
    signal.throwIfAborted();
    return issued.token;
  }
}
