import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { InferenceCorrelation } from '../../contracts/agents/model-call-headers.ts';
import type { DiagnosticAttributes, DiagnosticLevel } from '../../contracts/diagnostics/events.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import { singleHeader } from '../../support/bearer.ts';
import { monotonicClock } from '../../support/clock.ts';
import type { LoopbackExchange } from '../../support/loopback-server.ts';
import {
  emitOperationDiagnostic,
  safeDiagnosticId,
  type OperationContext,
} from '../../support/request-diagnostics.ts';
import type { RelayOptions } from './options.ts';
import { routeOf, type RelayRoute } from './routes.ts';

type RelayStage =
  | 'local-admission'
  | 'scope-authorization'
  | 'media-preparation'
  | 'request-validation'
  | 'search-handler'
  | 'capability-handler'
  | 'authority-renewal'
  | 'upstream-transport'
  | 'upstream-stream';

/** Whether a relay may still work for its member. Asked again after every wait. */
export class RelayAccess {
  readonly #closed = new AbortController();
  readonly #isAuthorized: RelayOptions['isAuthorized'];

  constructor(isAuthorized: RelayOptions['isAuthorized']) {
    this.#isAuthorized = isAuthorized;
  }

  get signal(): AbortSignal {
    return this.#closed.signal;
  }

  close(): void {
    this.#closed.abort();
  }

  /** Enough for handing out the result of work that is done. */
  assertOwned(): void {
    this.signal.throwIfAborted();
    if (this.#isAuthorized() === false) throw new CapabilityFailure('session_expired');
  }

  /** Needed before new work starts. */
  assertAuthorized(): void {
    this.assertOwned();
    if (this.#isAuthorized() === 'unavailable') throw new CapabilityFailure('unavailable');
  }
}

/** One request of the engine on its way through the relay, with all that its diagnostics say about it. */
export class RelayCall {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly path: string;
  readonly route: RelayRoute;
  readonly context: OperationContext;
  readonly access: RelayAccess;
  stage: RelayStage = 'local-admission';
  /** The capability request's action. */
  action: string | undefined;
  /** The id of an MCP "tools/call", whose refusal is answered as a tool result. */
  toolCallId: string | number | undefined;
  correlation: InferenceCorrelation & { readonly inferenceAttemptId?: string } = {};
  transport: { readonly attempt: number; readonly startedAt: number; headersReceived: boolean } | undefined;
  readonly #options: RelayOptions;
  readonly #client: AbortSignal;
  readonly #ended = new AbortController();
  readonly #startedAt = monotonicClock();

  constructor({ request, response, signal }: LoopbackExchange, access: RelayAccess, options: RelayOptions) {
    this.request = request;
    this.response = response;
    this.path = request.url ?? '';
    this.route = routeOf(this.path);
    this.access = access;
    this.#options = options;
    this.#client = signal;
    const requestId = this.header('x-ostrel-request-id');
    this.context = {
      requestId: isUuidShaped(requestId) ? requestId : randomUUID(),
      callId: safeDiagnosticId(this.header('x-ostrel-tool-call-id') ?? null),
    };
    // Closing the relay cuts every connection, so this one signal covers both.
    signal.addEventListener('abort', () => this.end(), { once: true });
  }

  /** Aborts when the engine leaves, the relay closes or the call has been answered. */
  get signal(): AbortSignal {
    return this.#ended.signal;
  }

  get disconnected(): boolean {
    return this.#client.aborted;
  }

  get invalidated(): boolean {
    return this.access.signal.aborted;
  }

  get cancellationSource(): string {
    if (this.#options.signal.aborted) return 'runtime-lifecycle';
    if (this.invalidated) return 'relay-lifecycle';
    return this.disconnected ? 'response-closed' : 'none';
  }

  get durationMs(): number {
    return Math.round(monotonicClock() - this.#startedAt);
  }

  header(name: string): string | undefined {
    return singleHeader(this.request, name);
  }

  assertAuthorized(): void {
    this.signal.throwIfAborted();
    this.access.assertAuthorized();
  }

  record(code: string, level: DiagnosticLevel, attributes: DiagnosticAttributes = {}): void {
    const { route, action, stage, correlation, transport, durationMs } = this;
    emitOperationDiagnostic(this.#options.record, {
      component: 'gateway-relay',
      code,
      level,
      attributes: {
        route,
        ...(action !== undefined && /^[a-z][a-z0-9_.-]{0,63}$/.test(action) && { action }),
        stage,
        ...correlation,
        ...(transport && { transportAttempt: transport.attempt }),
        durationMs,
        ...attributes,
      },
    });
  }

  /** Commits to status 200 before the answer is known; the outcome then travels in the body. */
  beginJson(): void {
    this.response.writeHead(200, JSON_HEADERS).flushHeaders();
  }

  /** Writes white space before a late JSON answer, unless the reader has stalled. */
  keepAlive(filler: string): void {
    if (!this.signal.aborted && this.response.writableLength < MAX_UNSENT_FILLER_BYTES) {
      this.response.write(filler);
    }
  }

  answer(status: number, body: unknown, headers: Readonly<Record<string, string>> = {}): void {
    const text = JSON.stringify(body ?? null);
    if (!this.response.headersSent) this.response.writeHead(status, { ...JSON_HEADERS, ...headers });
    this.response.end(text);
  }

  /** A refusal that says nothing of its cause. */
  refuse(status: number): void {
    if (this.response.headersSent) this.response.destroy();
    else {
      const code = status === 401 ? 'invalid_capability' : 'dependency_unavailable';
      this.answer(status, { error: { code } }, { connection: 'close' });
    }
  }

  end(): void {
    this.#ended.abort();
  }
}

const JSON_HEADERS = { 'content-type': 'application/json', 'cache-control': 'no-store' };
const MAX_UNSENT_FILLER_BYTES = 1024;
