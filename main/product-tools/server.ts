/*
 * Serves the product tools on one loopback HTTP server with two paths, a plain JSON protocol and
 * an MCP endpoint, which share a dispatcher and a capability registry. A request passes the head
 * checks, joins one of two counted sets, has its body read under a deadline and is then answered.
 * What is thrown on the way goes to `refuse`, unless the request was aborted, in which case its
 * connection is dropped. Sessions have to be opened first, since both paths ask for a bearer
 * token.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { ProductMcpToolName } from '../contracts/agents/product-tools.ts';
import { bearerToken, singleHeader } from '../support/bearer.ts';
import { systemClock, type Clock } from '../support/clock.ts';
import { systemScheduler, type Scheduler } from '../support/deadline.ts';
import { LoopbackServer, readRequestBody, type LoopbackExchange } from '../support/loopback-server.ts';
import { PendingOperations } from '../support/pending-operations.ts';
import { raceSignal } from '../support/wait.ts';
import { ProductMcpDispatcher, type DispatcherOptions } from './dispatch/dispatcher.ts';
import { asSafeProductMcpTransportError, ProductMcpTransportError, TRANSPORT_FAILURES } from './errors.ts';
import { ProductMcpCapabilityRegistry, type SessionLease } from './server/capabilities.ts';
import {
  JSON_CONTENT_TYPE,
  parseJsonBytes,
  PRODUCT_MCP_LOOPBACK_PATH,
  PRODUCT_MCP_STREAMABLE_HTTP_PATH,
  ProductMcpLoopbackRequestSchema,
  type LoopbackResponse,
} from './server/loopback-protocol.ts';
import { jsonRpcError, writeJson } from './server/replies.ts';
import { StreamEndpoint } from './server/stream-endpoint.ts';

export { MAX_CAPABILITY_LIFETIME_SECONDS, type SessionLease } from './server/capabilities.ts';
export { PRODUCT_MCP_STREAMABLE_HTTP_PATH };

export const REQUEST_DEADLINE_MS = 60_000;
const MAX_REQUEST_BYTES = 512 * 1024;
/**
 * Counted for each set alone. A known MCP request over the limit still joins its set while it
 * waits to be refused, so that set can grow past 64.
 */
const MAX_IN_FLIGHT_REQUESTS = 64;
/** For clients that do not read their last answer. */
const CLOSE_GRACE_MS = 2000;

interface ProductMcpServerOptions extends Omit<DispatcherOptions, 'nowEpochSeconds'> {
  readonly now?: Clock | undefined;
  readonly scheduler?: Scheduler | undefined;
}

/** The only endpoint through which agents reach the product tools. */
export class ProductMcpLoopbackServer {
  readonly #capabilities: ProductMcpCapabilityRegistry;
  readonly #dispatcher: ProductMcpDispatcher;
  readonly #stream: StreamEndpoint;
  readonly #scheduler: Scheduler;
  readonly #admitted = new Set<AbortController>();
  /** Requests without a valid capability, which wait for their refusal. */
  readonly #strangers = new Set<AbortController>();
  readonly #streamAnswers = new PendingOperations();
  /**
   * Set by `listen` after construction, because the handlers of the HTTP server need the instance.
   */
  #http!: LoopbackServer;
  #closed: Promise<void> | undefined;

  private constructor({
    now = systemClock,
    scheduler = systemScheduler,
    ...options
  }: ProductMcpServerOptions) {
    // The registry and the dispatcher share this clock in whole seconds: 1,999 ms counts as 1.
    const nowEpochSeconds = () => Math.floor(now() / 1000);
    this.#capabilities = new ProductMcpCapabilityRegistry(nowEpochSeconds);
    this.#dispatcher = new ProductMcpDispatcher({ ...options, nowEpochSeconds });
    this.#stream = new StreamEndpoint(this.#dispatcher);
    this.#scheduler = scheduler;
  }

  static async listen(options: ProductMcpServerOptions): Promise<ProductMcpLoopbackServer> {
    const server = new ProductMcpLoopbackServer(options);
    server.#http = await LoopbackServer.start({
      handle: (exchange) => server.#handle(exchange),
      refuseHost: (exchange) => refuse(exchange, new ProductMcpTransportError('unauthenticated')),
      onError: (error, exchange) => refuse(exchange, error),
    });
    return server;
  }

  get origin(): string {
    return this.#http.origin;
  }

  /** Opening a session again rotates its capability. */
  openSession(lease: SessionLease, allowedTools: readonly ProductMcpToolName[]) {
    return this.#capabilities.issue(lease, allowedTools);
  }

  renewSession(lease: SessionLease): number {
    return this.#capabilities.renewSession(lease);
  }

  /** Calls of the engine that this cuts off still get their answer before the connections close. */
  close(): Promise<void> {
    this.#closed ??= (async () => {
      // Revoking comes first: a request that arrives during the drain is in neither copied set,
      // but finds no capability to pass with.
      this.#capabilities.revokeAll();
      for (const cancellation of [...this.#admitted, ...this.#strangers]) cancellation.abort();
      await this.#streamAnswers.drain(AbortSignal.timeout(CLOSE_GRACE_MS));
      await this.#http.close();
    })();
    return this.#closed;
  }

  async #handle({ request, response, signal: clientLeft }: LoopbackExchange): Promise<void> {
    // The whole URL is compared, so a query string after the path leads to `not_found`.
    const isStream = request.url === PRODUCT_MCP_STREAMABLE_HTTP_PATH;
    // Only a web page sends an origin.
    if (request.headers.origin !== undefined) throw new ProductMcpTransportError('unauthenticated');
    if (isStream && request.method !== 'POST') {
      response.writeHead(405, { allow: 'POST', 'cache-control': 'no-store' }).end();
      return;
    }
    checkHead(request, isStream);
    // Every user of this computer can send requests, and those of strangers must not keep the agents out.
    const admitted = isStream && !this.#isKnown(request) ? this.#strangers : this.#admitted;
    // Taken once, before this request joins: the 65th finds 64 and stays busy even if places come
    // free while its body arrives.
    const busy = admitted.size >= MAX_IN_FLIGHT_REQUESTS;
    const authorize = () => {
      // The token is judged first, so only a caller with a valid one learns that the server is
      // busy.
      const capability = this.#capabilities.authorize(bearerToken(request));
      if (busy) throw new ProductMcpTransportError('resource_exhausted');
      return capability;
    };
    // The MCP endpoint refuses later, when it knows the id to answer to.
    if (!isStream || (busy && admitted === this.#strangers)) authorize();

    // Joins three ways to end a request: the client leaves, the deadline passes or the server
    // closes.
    const cancellation = new AbortController();
    const { signal } = cancellation;
    clientLeft.addEventListener('abort', () => cancellation.abort());
    const clearDeadline = this.#scheduler.schedule(REQUEST_DEADLINE_MS, () =>
      cancellation.abort(new DOMException('Product request timed out', 'TimeoutError')),
    );
    // Nothing is awaited between the count and this line, so two requests cannot take the same
    // last place.
    admitted.add(cancellation);
    try {
      const body = await raceSignal(readJson(request), signal);
      // The MCP answer is not raced, because the endpoint still replies after an abort, and it is
      // tracked so that `close` can wait for it. The JSON path authorizes a second time here,
      // since the capability may have expired or been replaced while the body arrived.
      await (isStream
        ? this.#streamAnswers.track(this.#stream.answer({ request, response, signal, body, authorize }))
        : raceSignal(this.#answer(body, authorize(), response, signal), signal));
    } catch (error) {
      if (!signal.aborted) throw error;
      response.destroy();
    } finally {
      clearDeadline();
      admitted.delete(cancellation);
    }
  }

  /**
   * Only picks the set to count in. The result grants nothing, as `authorize` runs again later.
   */
  #isKnown(request: IncomingMessage): boolean {
    try {
      this.#capabilities.authorize(bearerToken(request));
      return true;
    } catch {
      return false;
    }
  }

  async #answer(
    body: unknown,
    capability: ReturnType<ProductMcpCapabilityRegistry['authorize']>,
    response: ServerResponse,
    signal: AbortSignal,
  ): Promise<void> {
    const call = ProductMcpLoopbackRequestSchema.safeParse(body).data;
    if (!call) throw new ProductMcpTransportError('invalid_request');
    const answer =
      call.operation === 'tools/list'
        ? { operation: call.operation, tools: this.#dispatcher.listTools(capability) }
        : {
            operation: call.operation,
            result: await this.#dispatcher.dispatch(call.name, call.arguments, capability, signal),
          };
    // The outer `ok: true` speaks for the transport alone; a tool that failed says so in `result`.
    writeJson(response, 200, { schemaVersion: 1, ok: true, ...answer } satisfies LoopbackResponse);
  }
}

function checkHead(request: IncomingMessage, isStream: boolean): void {
  if (!isStream && (request.method !== 'POST' || request.url !== PRODUCT_MCP_LOOPBACK_PATH)) {
    throw new ProductMcpTransportError('not_found');
  }
  if (!JSON_CONTENT_TYPE.test(singleHeader(request, 'content-type') ?? '')) {
    throw new ProductMcpTransportError('invalid_request');
  }
  // `headersDistinct` keeps repeated headers, where Node drops the second `authorization` from
  // `headers`.
  if ((request.headersDistinct['authorization']?.length ?? 0) > 1) {
    throw new ProductMcpTransportError('unauthenticated');
  }
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  // Refuses a length such as `012`; a plain `0` passes.
  if (/^0\d/.test(request.headers['content-length'] ?? ''))
    throw new ProductMcpTransportError('invalid_request');
  const bytes = await readRequestBody(request, MAX_REQUEST_BYTES);
  if (bytes === null) throw new ProductMcpTransportError('resource_exhausted');
  try {
    return parseJsonBytes(bytes);
  } catch (cause) {
    throw new ProductMcpTransportError('invalid_request', cause);
  }
}

function refuse({ request, response }: LoopbackExchange, error: unknown): void {
  // Once headers are out, a second reply cannot be written.
  if (response.headersSent) return;
  const { code, message } = asSafeProductMcpTransportError(error);
  writeJson(
    response,
    TRANSPORT_FAILURES[code].status,
    request.url === PRODUCT_MCP_STREAMABLE_HTTP_PATH
      ? jsonRpcError(null, -32_000, message)
      : ({ schemaVersion: 1, ok: false, error: { code, message } } satisfies LoopbackResponse),
  );
}
