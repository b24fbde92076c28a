import {
  decisionReplySchema,
  decisionRequestSchema,
  decisionStatusSchema,
  type DecisionReply,
  type DecisionRequest,
} from '../../contracts/agents/decisions.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { normalizeBaseUrl } from '../http/origin.ts';
import { callEdgeFunction } from './function-call.ts';

const MAX_REPLY_BYTES = 128_000;

export interface DecisionGatewayOptions {
  readonly supabaseUrl: string;
  readonly accessToken: () => Promise<string>;
  readonly fetcher?: HttpFetch | undefined;
}

/** Puts questions to the small, fast model that an organization has set up for decisions. */
export class DecisionGatewayClient {
  readonly #options: DecisionGatewayOptions;
  readonly #url: string;

  constructor(options: DecisionGatewayOptions) {
    this.#options = options;
    this.#url = `${normalizeBaseUrl(options.supabaseUrl)}/functions/v1/decision-gateway`;
  }

  async decide(request: DecisionRequest, signal?: AbortSignal): Promise<DecisionReply> {
    return decisionReplySchema.parse(await this.#call(decisionRequestSchema.parse(request), signal));
  }

  /** Whether the organization has such a model. Asking costs nothing. */
  async status(organizationId: string, signal?: AbortSignal): Promise<boolean> {
    return decisionStatusSchema.parse(await this.#call({ organizationId, action: 'status' }, signal)).ready;
  }

  async #call(body: object, signal: AbortSignal | undefined): Promise<unknown> {
    const { accessToken, fetcher } = this.#options;
    return callEdgeFunction({
      url: this.#url,
      accessToken: await accessToken(),
      body,
      maxReplyBytes: MAX_REPLY_BYTES,
      fetcher,
      signal,
      unreachable: 'Ostrel could not reach the Decisions API service. Try again.',
      refusal: ({ message, detail }, status) => ({
        message: typeof message === 'string' ? message : 'The Decisions API request failed.',
        ...(typeof detail === 'string' && { details: { detail } }),
        ...(status === 422 && { code: 'failed_precondition' }),
      }),
    });
  }
}
