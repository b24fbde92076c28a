/*
 * Listens on loopback, decides which requests may enter, and passes those on to a local handler or
 * to the gateway forwarder. Each exchange becomes a RelayCall that is first checked for host,
 * origin, bearer, method and capacity, then prepared and authorized, and finally served. Admitted
 * calls stay in one set until they end, and the load is counted from it. The access object is
 * shared by the calls and the forwarder, so closing it reaches both.
 */
import {
  INFERENCE_DIAGNOSTIC_HEADERS,
  inferenceCorrelation,
} from '../../contracts/agents/model-call-headers.ts';
import type { GatewayConfiguration } from '../../governance/records.ts';
import { createSecret, hasBearer } from '../../support/bearer.ts';
import { LoopbackServer, type LoopbackExchange } from '../../support/loopback-server.ts';
import { withOperationContext } from '../../support/request-diagnostics.ts';
import { QuotaAdmissionError } from '../quotas.ts';
import { RelayAccess, RelayCall } from './call.ts';
import { CapabilityExchange } from './capability-route.ts';
import { answerFailure, recordFailure, refuseForQuota } from './failures.ts';
import { GatewayForwarder } from './forwarding.ts';
import { serveMedia, serveSearch, serveTemplateCommand } from './local-routes.ts';
import type { RelayOptions } from './options.ts';
import { CapabilityDiagnosticStore } from './receipts.ts';
import { allowsMethod, LOCAL_PATHS, type RelayRoute } from './routes.ts';

/**
 * Checked before a call joins the set: with 31 counted calls the next one enters, with 32 it gets
 * a 503. Listening streams and waiting actions are left out of the count.
 */
const MAX_ACTIVE_REQUESTS = 32;
/** Room for every approval that the harness keeps open at once, beside the active requests. */
const MAX_CONNECTIONS = 640;
/** These can wait for the member. However many do, other chats go on working. */
const WAITING_ACTIONS: readonly (string | undefined)[] = [
  'approval.wait',
  'approval.observe',
  'browser.execute',
  'connector.authenticate',
];
const MAX_HEADER_BYTES = 16_384;
/** Longer than clients keep an idle connection, so that none sends a request into one that is just closing. */
const KEEP_ALIVE_MS = 120_000;

/** The loopback server through which one engine generation reaches the gateways and the desktop's own services. */
export class GatewayRequestRelay {
  readonly #options: RelayOptions;
  readonly #access: RelayAccess;
  readonly #forwarder: GatewayForwarder;
  readonly #receipts: CapabilityDiagnosticStore;
  /** A route without a bearer does not exist. */
  readonly #bearers: Readonly<Record<'llm' | 'discovery', string> & Partial<Record<RelayRoute, string>>>;
  /**
   * Undefined until start() has opened the port, which is why close() allows for its absence.
   */
  #server: LoopbackServer | undefined;
  readonly #calls = new Set<RelayCall>();
  /**
   * Set by the first close(), so that later callers wait for the same shutdown.
   */
  #closed: Promise<void> | undefined;

  constructor(options: RelayOptions) {
    this.#options = options;
    this.#access = new RelayAccess(options.isAuthorized);
    this.#forwarder = new GatewayForwarder(options, this.#access);
    this.#receipts = new CapabilityDiagnosticStore(options.now);
    // Each route has its own secret, so a token handed out for one opens no other. Connectors and
    // web search get one only when they are on offer; otherwise the spread adds nothing and the
    // route is refused as unavailable.
    this.#bearers = {
      llm: createSecret(),
      discovery: createSecret(),
      ...(options.initialCapabilities.mcp && { mcp: createSecret() }),
      media: createSecret(),
      ...(options.searchRequest && { websearch: createSecret() }),
      template: createSecret(),
    };
  }

  /**
   * Counted afresh at each read, because a call is judged by the action it has at that moment. A
   * call without an action counts as active.
   */
  get #activeRequests(): number {
    return [...this.#calls].filter((call) => !WAITING_ACTIONS.includes(call.action) && !isListening(call))
      .length;
  }

  /** Starts to listen. The caller closes the relay, also when this fails. */
  async start(): Promise<GatewayConfiguration> {
    const { signal } = this.#options;
    this.#access.assertAuthorized();
    this.#server = await LoopbackServer.start({
      handle: (exchange) => this.#receive(exchange, true),
      refuseHost: (exchange) => void this.#receive(exchange, false),
      http: { maxHeaderSize: MAX_HEADER_BYTES, keepAliveTimeout: KEEP_ALIVE_MS },
    });
    this.#server.http.maxConnections = MAX_CONNECTIONS;
    // Both checks are repeated because the lifetime may have ended, or the member changed, while
    // the port was being opened. A signal that has already aborted would not fire the listener
    // added below.
    signal.throwIfAborted();
    this.#access.assertAuthorized();
    signal.addEventListener('abort', () => void this.close(), { signal: this.#access.signal });
    return this.#gateway(this.#server.origin);
  }

  /** Makes the next forwarded request ask for new gateway capabilities. */
  invalidate(): void {
    this.#forwarder.invalidate();
  }

  close(): Promise<void> {
    // Access ends first, before the wait for the server and the forwarder.
    this.#access.close();
    this.#closed ??= Promise.all([this.#server?.close(), this.#forwarder.close()]).then(() => undefined);
    return this.#closed;
  }

  /** The engine gets the relay's address, and bearers that are worth nothing outside this process. */
  #gateway(origin: string): GatewayConfiguration {
    // Routes without a secret are left out of the answer, except connectors, whose capability
    // becomes null.
    const { llm, mcp, media, websearch, template, discovery } = this.#bearers;
    return {
      llmBaseUrl: `${origin}/`,
      mcpBaseUrl: `${origin}/`,
      llmCapability: llm,
      mcpCapability: mcp ?? null,
      ...(media && { media: { url: origin + LOCAL_PATHS.media, token: media } }),
      ...(websearch && { websearch: { url: origin + LOCAL_PATHS.websearch, token: websearch } }),
      ...(template && { templateCommands: { url: origin + LOCAL_PATHS.template, token: template } }),
      capabilityManagement: {
        url: origin + LOCAL_PATHS.discovery,
        token: discovery,
        failureContractVersion: 2,
      },
    };
  }

  #receive(exchange: LoopbackExchange, validHost: boolean): Promise<void> {
    const call = new RelayCall(exchange, this.#access, this.#options);
    return withOperationContext(call.context, async () => {
      // A wrong host is refused before a bearer is even looked at, but still as a call with its
      // own context, so that the log has it.
      const rejection = validHost ? this.#rejection(call) : ([401, 'invalid-host'] as const);
      if (!rejection) return this.#admit(call);
      const [httpStatus, reason] = rejection;
      // The reason goes to the log alone; the caller gets just the status.
      call.record('request.rejected', 'error', { httpStatus, reason });
      call.refuse(httpStatus);
    });
  }

  /**
   * The first failed check decides. Bearer comes before method and load, so a caller without the
   * secret gets 401 in either case. Returns undefined when the call may enter.
   */
  #rejection({ request, route }: RelayCall): readonly [status: number, reason: string] | undefined {
    const bearer = this.#bearers[route];
    // Only a web page sends an origin.
    if (request.headers.origin !== undefined) return [401, 'origin-present'];
    if (bearer === undefined) return [401, 'route-unavailable'];
    if (!hasBearer(request, bearer)) return [401, 'invalid-local-bearer'];
    if (!allowsMethod(route, request.method)) return [405, 'invalid-method'];
    // No await lies between this count and the moment #admit adds the call, so two requests cannot
    // both take the last place.
    const isFree = isListening({ request, route }) || this.#activeRequests < MAX_ACTIVE_REQUESTS;
    return isFree ? undefined : [503, 'concurrency-limit'];
  }

  async #admit(call: RelayCall): Promise<void> {
    // Added before the admission is recorded, so activeRequests includes this call if it counts.
    this.#calls.add(call);
    const capability = call.route === 'discovery' ? new CapabilityExchange(call, this.#receipts) : undefined;
    // Done before the first await, while the reply's headers can still be set.
    if (call.route === 'llm') correlate(call);
    call.record('request.admitted', 'info', { activeRequests: this.#activeRequests });
    let failed = false;
    try {
      call.stage = 'scope-authorization';
      await this.#options.prepareRequest(call.signal);
      // The member may have changed while the request was being prepared.
      call.assertAuthorized();
      await (capability ? capability.serve(this.#options.capabilityRequest) : this.#serve(call));
    } catch (error) {
      // A used-up quota is an ordinary refusal and leaves failed false, so it ends as http-error.
      // Once headers are out, no such reply can be sent and the error is handled as a failure.
      if (error instanceof QuotaAdmissionError && !call.response.headersSent) {
        refuseForQuota(call, 'desktop', call.context.requestId);
      } else {
        failed = true;
        recordFailure(call, error);
        if (capability) capability.fail(error);
        else answerFailure(call, error);
      }
    } finally {
      // Runs on success and failure alike, or a failed call would hold its place for good.
      this.#calls.delete(call);
      recordEnd(call, failed);
      call.end();
    }
  }

  /**
   * Discovery has been dealt with by the caller, so what reaches the last line is a model or
   * connector call.
   */
  #serve(call: RelayCall): Promise<void> {
    const { mediaRequest, searchRequest, templateRequest } = this.#options;
    if (call.route === 'media') return serveMedia(call, mediaRequest);
    if (call.route === 'websearch' && searchRequest) return serveSearch(call, searchRequest);
    if (call.route === 'template') return serveTemplateCommand(call, templateRequest);
    return this.#forwarder.forward(call);
  }
}

/** A connector's open event stream, over which nothing may come for hours. */
function isListening({ request, route }: Pick<RelayCall, 'request' | 'route'>): boolean {
  return route === 'mcp' && request.method === 'GET';
}

/** Ties a model call to the prompt it belongs to, in the log and in the reply. */
function correlate(call: RelayCall): void {
  const { inferenceOperationId = call.context.requestId, nativeRetryCount } = inferenceCorrelation((name) =>
    call.header(name),
  );
  // The retry count is left out, not set to undefined, because UpstreamCall turns each entry into
  // a header and would send the word "undefined". A count of 0 is kept.
  call.correlation = { inferenceOperationId, ...(nativeRetryCount !== undefined && { nativeRetryCount }) };
  call.response.setHeader(INFERENCE_DIAGNOSTIC_HEADERS.inferenceOperationId, inferenceOperationId);
  if (nativeRetryCount !== undefined) {
    call.response.setHeader(INFERENCE_DIAGNOSTIC_HEADERS.nativeRetryCount, nativeRetryCount);
  }
}

function recordEnd(call: RelayCall, failed: boolean): void {
  const { disconnected, invalidated } = call;
  const httpStatus = call.response.statusCode;
  // A thrown error outranks the status: a stream that breaks after a 200 is failed, while a
  // refusal with 403 is http-error.
  const outcome = failed ? 'failed' : httpStatus >= 400 ? 'http-error' : 'completed';
  call.record('request.finished', outcome === 'completed' ? 'info' : 'error', {
    outcome,
    httpStatus,
    disconnected,
    invalidated,
  });
}
