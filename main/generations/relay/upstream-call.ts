/*
 * Sends a relayed request to its gateway under a capability that is still current at the moment of
 * sending. The cache supplies a pair, the caller's authorize step runs, and the pair is checked
 * again before its token is used. The pair last used is remembered, so that a refusal drops
 * exactly that one from the cache. Each transmission leaves its attempt number, timing and stage
 * on the RelayCall, where diagnostics can read them.
 */
import { randomUUID } from 'node:crypto';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { INFERENCE_DIAGNOSTIC_HEADERS } from '../../contracts/agents/model-call-headers.ts';
import { monotonicClock } from '../../support/clock.ts';
import { discardBody } from '../../support/response-body.ts';
import type { GatewayAudience, GatewayCapabilityPair } from '../gateway/capability-client.ts';
import type { RelayCall } from './call.ts';
import type { GatewayCapabilityCache } from './capability-cache.ts';
import { destinationOf } from './failures.ts';
import type { HeaderValues } from './upstream-headers.ts';
import { rejectedGatewayCapability, replyIds } from './upstream-replies.ts';

/**
 * Bounds the tries to get a lasting capability within one send(), not the number of transmissions:
 * the loop returns with the first one.
 */
const MAX_SEND_ATTEMPTS = 3;

export interface UpstreamRequest {
  readonly method: string;
  readonly headers: HeaderValues;
  readonly body: Uint8Array | null;
  readonly signal: AbortSignal;
}

interface UpstreamCallOptions {
  readonly audience: GatewayAudience;
  readonly capabilities: GatewayCapabilityCache;
  readonly headers: HeaderValues;
  readonly authorize: () => Promise<void>;
  readonly transmit: (request: UpstreamRequest) => Promise<Response>;
}

/** Sends one relayed request to its gateway, as often as needed and each time under a fresh authorization. */
export class UpstreamCall {
  readonly #call: RelayCall;
  readonly #options: UpstreamCallOptions;
  #pairUsed: GatewayCapabilityPair | undefined;

  constructor(call: RelayCall, options: UpstreamCallOptions) {
    this.#call = call;
    this.#options = options;
  }

  /** Sends the body, and once more with a new capability when the gateway refuses the one it had. */
  async sendWithRenewal(body: Uint8Array | null): Promise<Response> {
    const reply = await this.send(body);
    if (!(await rejectedGatewayCapability(reply, this.#options.audience))) return reply;
    discardBody(reply);
    // The refused pair must leave the cache first, or the second send could be given the same one.
    this.dropCapability();
    this.#call.record('authority.retry', 'info', replyIds(reply));
    // This reply is returned unexamined, so a second refusal reaches the caller instead of
    // starting a loop.
    return this.send(body);
  }

  async send(body: Uint8Array | null): Promise<Response> {
    const call = this.#call;
    const { audience, capabilities, authorize } = this.#options;
    for (let attempt = 0; attempt < MAX_SEND_ATTEMPTS; attempt++) {
      call.stage = 'authority-renewal';
      call.assertAuthorized();
      const pair = await capabilities.obtain(audience);
      call.stage = 'scope-authorization';
      await authorize();
      // Asserted again since both awaits above leave time for the member to change.
      call.assertAuthorized();
      const capability = pair[audience];
      // The pair may lack this audience, or may have been dropped while authorize ran. Then the
      // round starts over, and authorization is repeated for the new pair.
      if (!capability || !capabilities.holds(pair)) continue;
      this.#pairUsed = pair;
      return this.#transmit(capability.token, body);
    }
    throw new CapabilityFailure('unavailable');
  }

  dropCapability(): void {
    if (this.#pairUsed) this.#options.capabilities.drop(this.#pairUsed);
  }

  async #transmit(token: string, body: Uint8Array | null): Promise<Response> {
    const call = this.#call;
    const { audience, headers, transmit } = this.#options;
    // Continues the count kept on the call: the first transmission is 1, the one after a renewal
    // 2.
    const attempt = (call.transport?.attempt ?? 0) + 1;
    const transport = { attempt, startedAt: monotonicClock(), headersReceived: false };
    call.transport = transport;
    call.stage = 'upstream-transport';
    const correlation = audience === 'llm' ? this.#correlateAttempt() : {};
    call.record('upstream.started', 'info', { destination: destinationOf(call) });
    // The authorization comes last in the spread, so it wins over a header of that name. If this
    // throws, headersReceived stays false.
    const reply = await transmit({
      method: call.request.method ?? 'POST',
      headers: { ...headers, ...correlation, authorization: `Bearer ${token}` },
      body,
      signal: call.signal,
    });
    transport.headersReceived = true;
    // The duration runs to the arrival of the headers, not to the end of the body.
    call.record('upstream.attempt.headers', reply.ok ? 'info' : 'error', {
      httpStatus: reply.status,
      transportDurationMs: Math.round(monotonicClock() - transport.startedAt),
      ...replyIds(reply),
    });
    return reply;
  }

  /**
   * Gives each model attempt its own id, while the operation id stays the same across retries.
   */
  #correlateAttempt(): HeaderValues {
    const call = this.#call;
    const inferenceAttemptId = randomUUID();
    call.correlation = { ...call.correlation, inferenceAttemptId };
    // Node throws when a header is set after the reply has begun.
    if (!call.response.headersSent) {
      call.response.setHeader(INFERENCE_DIAGNOSTIC_HEADERS.inferenceAttemptId, inferenceAttemptId);
    }
    return Object.fromEntries(
      Object.entries(call.correlation).map(([field, value]) => [
        INFERENCE_DIAGNOSTIC_HEADERS[field as keyof typeof INFERENCE_DIAGNOSTIC_HEADERS],
        String(value),
      ]),
    );
  }
}
