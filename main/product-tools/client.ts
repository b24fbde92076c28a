/*
 * Sends one tool request at a time to the product server on this machine and returns the answer
 * that matches its operation. The constructor checks the origin and the bearer once; execute
 * validates the request, passes it to #send, and turns failures of transport or answer into
 * ProductMcpTransportError.
 */
import { isSecret } from '../support/bearer.ts';
import { discardBody } from '../support/response-body.ts';
import { ProductMcpTransportError } from './errors.ts';
import { BEARER_PREFIX } from './server/capabilities.ts';
import {
  JSON_CONTENT_TYPE,
  parseJsonBytes,
  PRODUCT_MCP_LOOPBACK_PATH,
  ProductMcpLoopbackRequestSchema,
  ProductMcpLoopbackResponseSchema,
  type LoopbackRequest,
  type LoopbackResponse,
} from './server/loopback-protocol.ts';

export interface ProductLoopbackAccess {
  readonly origin: string;
  readonly bearerToken: string;
}

/**
 * Picks the response variant with the request's operation, so callers need no narrowing of their
 * own.
 */
type Answer<Request extends LoopbackRequest> = Extract<LoopbackResponse, { operation: Request['operation'] }>;

function validateProductMcpLoopbackOrigin(text: string): string {
  const port = /^http:\/\/127\.0\.0\.1:([1-9]\d{0,4})$/.exec(text)?.[1];
  // URL parsing drops port 80 as the HTTP default, so such a text would not equal its own origin.
  if (port === undefined || port === '80') {
    throw new TypeError('Product MCP origin must be an uncredentialed IPv4 loopback HTTP origin.');
  }
  // The pattern admits five digits, so 99999 gets this far and fails here as a port above 65535.
  if (!URL.canParse(text)) throw new TypeError('Product MCP origin is invalid.');
  return text;
}

/** For the runtime's own tool calls. Never retries: "unavailable" does not prove that nothing was saved. */
export class ProductMcpLoopbackClient {
  readonly #url: string;
  readonly #bearerToken: string;

  constructor({ origin, bearerToken }: ProductLoopbackAccess) {
    this.#url = validateProductMcpLoopbackOrigin(origin) + PRODUCT_MCP_LOOPBACK_PATH;
    if (!isSecret(bearerToken, BEARER_PREFIX)) throw new TypeError('Product MCP bearer is invalid.');
    this.#bearerToken = bearerToken;
  }

  /** A tool's refusal is a result, not an error. */
  async execute<Request extends LoopbackRequest>(
    request: Request,
    signal?: AbortSignal,
  ): Promise<Answer<Request>> {
    // Parsed outside the catch below: an invalid request throws its schema error before anything
    // is sent.
    const body = JSON.stringify(ProductMcpLoopbackRequestSchema.parse(request));
    const { succeeded, answer } = await this.#send(body, signal).catch((cause: unknown) => {
      throw new ProductMcpTransportError(signal?.aborted ? 'cancelled' : 'unavailable', cause);
    });
    // Checked before the HTTP status, so that an error answer keeps its own code instead of
    // becoming "unavailable".
    if (!answer.ok) throw new ProductMcpTransportError(answer.error.code);
    if (!succeeded || answer.operation !== request.operation)
      throw new ProductMcpTransportError('unavailable');
    return answer as Answer<Request>;
  }

  async #send(body: string, signal: AbortSignal | undefined) {
    // Redirects count as failures, so the bearer is sent to this URL alone.
    const response = await fetch(this.#url, {
      method: 'POST',
      headers: { authorization: `Bearer ${this.#bearerToken}`, 'content-type': 'application/json' },
      body,
      redirect: 'error',
      signal: signal ?? null,
    });
    if (!JSON_CONTENT_TYPE.test(response.headers.get('content-type') ?? '')) {
      discardBody(response);
      throw new TypeError('The answer is not JSON.');
    }
    const answer = ProductMcpLoopbackResponseSchema.parse(parseJsonBytes(await response.arrayBuffer()));
    return { succeeded: response.ok, answer };
  }
}
