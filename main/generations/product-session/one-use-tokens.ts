import { ProductMcpApplicationError } from '../../product-tools/errors.ts';
import { createSecret } from '../../support/bearer.ts';
import type { Clock } from '../../support/clock.ts';

const LIFETIME_MS = 60_000;

/** Tokens that stand for a value once, for a minute, and only for the exact call that they were issued for. */
export class OneUseTokens<Value> {
  readonly #capacity: number;
  readonly #now: Clock;
  readonly #bindings = new Map<unknown, { call: string; value: Value; expiresAt: number }>();

  constructor(capacity: number, now: Clock) {
    this.#capacity = capacity;
    this.#now = now;
  }

  issue(call: unknown, value: Value): string {
    const now = this.#now();
    for (const [token, { expiresAt }] of this.#bindings) if (expiresAt <= now) this.#bindings.delete(token);
    if (this.#bindings.size >= this.#capacity) throw new ProductMcpApplicationError('rate_limited');
    const token = createSecret();
    this.#bindings.set(token, { call: JSON.stringify(call), value, expiresAt: now + LIFETIME_MS });
    return token;
  }

  /** Presenting a token with another call does not use it up. */
  take(token: unknown, call: unknown): Value | undefined {
    const binding = this.#bindings.get(token);
    if (!binding || binding.expiresAt <= this.#now() || binding.call !== JSON.stringify(call))
      return undefined;
    this.#bindings.delete(token);
    return binding.value;
  }
}
