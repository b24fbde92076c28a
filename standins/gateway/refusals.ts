/*
 * Carries a refusal as an error from the place that throws it to the place that answers the HTTP
 * request. Refusals by a model provider are built from their status alone, which decides the code.
 * The request's id is supplied only when the error is turned into a reply.
 */
import { Refusal } from '../backend/http/errors.ts';

/** The desktop reads who refused and why from the headers, and trusts them only beside the request's id. */
export class GatewayRefusal extends Error {
  readonly #status: number;
  readonly #code: string;
  readonly #more: RefusalDetails;

  constructor(status: number, code: string, message: string, more: RefusalDetails = {}) {
    super(message);
    this.#status = status;
    this.#code = code;
    this.#more = more;
  }

  /**
   * Extra body fields and headers are spread last, so they replace standard ones of the same name.
   * Without an origin in the details, the gateway counts as the one that refused.
   */
  toReply(requestId: string): Refusal {
    const { origin = 'gateway', headers, body } = this.#more;
    return new Refusal(
      this.#status,
      { error: { code: this.#code, type: this.#code, message: this.message }, requestId, ...body },
      {
        'x-ostrel-gateway-request-id': requestId,
        'x-ostrel-gateway-error-code': this.#code,
        'x-ostrel-failure-origin': origin,
        ...headers,
      },
    );
  }
}

interface RefusalDetails {
  readonly origin?: 'gateway' | 'provider';
  readonly headers?: Readonly<Record<string, string>> | undefined;
  readonly body?: object;
}

const PROVIDER_CODES: Readonly<Record<number, string>> = {
  401: 'provider_authorization_rejected',
  402: 'provider_account_unavailable',
  403: 'provider_authorization_rejected',
  408: 'provider_timeout',
  413: 'request_too_large',
  429: 'provider_rate_limited',
  504: 'provider_timeout',
};

export function providerRefusal(
  status: number,
  message: string,
  headers?: Readonly<Record<string, string>>,
): GatewayRefusal {
  // The table goes before the ranges: 504 is a timeout, while 503 is not listed and becomes
  // 'provider_unavailable', and 422 becomes 'provider_request_rejected'.
  const code =
    PROVIDER_CODES[status] ?? (status >= 500 ? 'provider_unavailable' : 'provider_request_rejected');
  return new GatewayRefusal(status, code, message, { origin: 'provider', headers });
}
