/*
 * Runs one operation inside a short-lived MCP session over HTTP: an initialize handshake, the
 * operation's own requests, then a DELETE that ends the session. Each JSON-RPC message goes
 * through one send routine, which keeps the session id the gateway returns, renews a refused token
 * once, and turns other refusals into a ConnectorDiscoveryFailure. That routine also stores the
 * current stage and the last response, from which a later failure record is built. One deadline
 * covers everything but the closing DELETE.
 */
import { USAGE_PROJECT_HEADER } from '../../contracts/agents/model-call-headers.ts';
import type { DiagnosticRequest, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { monotonicClock } from '../../support/clock.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { discardBody, type HttpFetch } from '../../support/response-body.ts';
import { ConnectorDiscoveryFailure, connectorResponseDetails, readConnectorFailureCode } from './failures.ts';
import { readResult } from './reply.ts';

const LATEST_VERSION = '2025-11-25';
/**
 * The server may answer the handshake with any of these; another version ends the session as
 * unsupported_protocol.
 */
const VERSIONS: readonly string[] = ['2024-11-05', '2025-03-26', '2025-06-18', LATEST_VERSION];

const DEFAULT_TIMEOUT_MS = 30_000;
const CLOSE_TIMEOUT_MS = 2000;

const MiB = 1024 * 1024;
/**
 * Applies to every method that has no entry in the map below.
 */
const MAX_REPLY_BYTES = 2 * MiB;
/** A tool's 50 MiB of files come as base64, and some servers send them twice. */
const MAX_RESULT_BYTES: ReadonlyMap<string, number> = new Map([
  ['tools/call', 128 * MiB],
  ['resources/read', 40 * MiB],
]);

export interface ConnectorSessionInput {
  readonly baseUrl: string;
  readonly route: string;
  /** A gateway capability of kind "mcp". */
  readonly token: string;
  /**
   * Called at most once per message. Without it, a stale token is an ordinary failure.
   */
  readonly renewToken?: ((signal: AbortSignal) => Promise<string>) | undefined;
  readonly signal?: AbortSignal | undefined;
  /** For the whole session. */
  readonly timeoutMs?: number | undefined;
  /** The project that the usage is charged to. */
  readonly projectId?: string | null | undefined;
  readonly onDiagnostic?: RecordDiagnostic | undefined;
  readonly fetch?: HttpFetch | undefined;
}

export type SessionRequest = (method: string, params?: PlainRecord) => Promise<PlainRecord>;

type Purpose = 'execution' | 'discovery';

/** Opens an MCP session with one connector, runs the operation in it, and closes it. */
export async function connectorSession<Value>(
  input: ConnectorSessionInput,
  purpose: Purpose,
  operation: (request: SessionRequest) => Promise<Value>,
): Promise<Value> {
  const session = new Session(input, purpose);
  try {
    await session.initialize();
    return await operation((method, params) => session.request(method, params));
  } catch (error) {
    throw session.failure(error);
  } finally {
    // Also runs when the handshake failed. A failed DELETE is swallowed, so it cannot replace the
    // operation's result or error.
    await session.close();
  }
}

class Session {
  readonly #input: ConnectorSessionInput;
  readonly #purpose: Purpose;
  readonly #url: string;
  readonly #fetch: HttpFetch;
  readonly #signal: AbortSignal;
  readonly #startedAt = monotonicClock();
  #token: string;
  #version = LATEST_VERSION;
  #sessionId: string | null = null;
  #lastId = 0;
  #stage = 'initialize';
  #lastResponse: ReturnType<typeof connectorResponseDetails> | undefined;

  constructor(input: ConnectorSessionInput, purpose: Purpose) {
    this.#input = input;
    this.#purpose = purpose;
    // Encoding keeps the route a single path segment: "a/b" becomes "a%2Fb".
    this.#url = `${input.baseUrl.replace(/\/$/, '')}/mcp/${encodeURIComponent(input.route)}`;
    this.#fetch = input.fetch ?? fetch;
    // Made once, so the handshake, the requests and a token renewal draw on the same time budget
    // instead of each getting a new one.
    this.#signal = deadlineSignal(input.timeoutMs ?? DEFAULT_TIMEOUT_MS, input.signal && [input.signal]);
    this.#token = input.token;
  }

  async initialize(): Promise<void> {
    const { protocolVersion } = await this.request('initialize', {
      protocolVersion: LATEST_VERSION,
      capabilities: {},
      clientInfo: { name: 'Ostrel', version: '1' },
    });
    if (typeof protocolVersion !== 'string' || !VERSIONS.includes(protocolVersion)) {
      throw new ConnectorDiscoveryFailure('unsupported_protocol');
    }
    // From here on the headers carry the version the server chose; until now they carried the
    // latest one.
    this.#version = protocolVersion;
    // A notification has no id and gets no result, so its body is dropped. The counter still moves
    // on: initialize is 1 and the operation's first request is 3.
    this.#lastId += 1;
    discardBody(await this.#send({ method: 'notifications/initialized' }));
  }

  async request(method: string, params?: PlainRecord): Promise<PlainRecord> {
    // Raised before the first await, so requests that overlap get different ids, and each reply is
    // read against its own.
    const id = ++this.#lastId;
    const response = await this.#send({ id, method, params });
    const maxBytes = MAX_RESULT_BYTES.get(method) ?? MAX_REPLY_BYTES;
    return readResult(response, { id, maxBytes, signal: this.#signal });
  }

  /** Records why the session ended, and returns what to throw. */
  failure(error: unknown): unknown {
    const classified = operationFailure(error);
    const known = error instanceof ConnectorDiscoveryFailure ? error : undefined;
    // A known code wins, then a SyntaxError counts as invalid JSON, then the general
    // classification applies.
    this.#record('error', 'verification.failed', {
      ...classified,
      ...this.#lastResponse,
      failureCode: known?.code ?? (error instanceof SyntaxError ? 'invalid_json' : classified.reason),
      durationMs: Math.round(monotonicClock() - this.#startedAt),
    });
    // A known failure is rebuilt to carry the stage it happened in; anything else is passed on
    // unchanged.
    return known ? new ConnectorDiscoveryFailure(known.code, known.status, this.#stage) : error;
  }

  /** Has its own timeout, so that it also follows a session that timed out. */
  async close(): Promise<void> {
    // Without an id from the gateway there is no session to end.
    if (this.#sessionId === null) return;
    const signal = deadlineSignal(CLOSE_TIMEOUT_MS);
    try {
      discardBody(
        await this.#fetch(this.#url, {
          method: 'DELETE',
          headers: this.#headers(),
          redirect: 'error',
          signal,
        }),
      );
    } catch {
      // The gateway forgets an idle session by itself.
    }
  }

  /** Only a request that the gateway turned away for its capability is sent a second time. */
  async #send(message: { id?: number; method: string; params?: PlainRecord | undefined }): Promise<Response> {
    // Set before sending, so that a request that fails in transit is reported under its own
    // method.
    this.#stage = message.method;
    // Undefined fields vanish in JSON, which is how a notification goes out without an id. A
    // second attempt sends the same text.
    const body = JSON.stringify({ jsonrpc: '2.0', ...message });
    // The loop's update step clears renewToken, so there are at most two posts: a refusal of the
    // second one throws.
    for (let { renewToken } = this.#input; ; renewToken = undefined) {
      const response = await this.#post(body);
      const { ok, status, headers } = response;
      this.#lastResponse = connectorResponseDetails(response);
      if (ok) {
        this.#sessionId = headers.get('mcp-session-id') ?? this.#sessionId;
        return response;
      }
      const gatewayCode = await readConnectorFailureCode(response);
      const details = { ...this.#lastResponse, gatewayCode };
      // Discovery takes any 401 or 403 as a stale token. Execution needs a 401 with the code
      // invalid_capability, so a 403 to a tool call fails at once.
      const isStale =
        this.#purpose === 'discovery'
          ? status === 401 || status === 403
          : status === 401 && gatewayCode === 'invalid_capability';
      if (!isStale || !renewToken) {
        this.#record('error', 'request.rejected', details);
        throw new ConnectorDiscoveryFailure(gatewayCode ?? 'http_error', status);
      }
      this.#record('warning', 'request.rejected', { ...details, recovery: 'capability-renewal' });
      // The next post builds its headers afresh and so picks up this token.
      this.#token = await renewToken(this.#signal);
    }
  }

  #post(body: string): Promise<Response> {
    const { projectId } = this.#input;
    const headers = {
      ...this.#headers(),
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
      ...(projectId && { [USAGE_PROJECT_HEADER]: projectId }),
    };
    // A redirect makes fetch reject, so the bearer token is not carried on to another address.
    return this.#fetch(this.#url, { method: 'POST', headers, body, redirect: 'error', signal: this.#signal });
  }

  #headers(): Record<string, string> {
    return {
      authorization: `Bearer ${this.#token}`,
      'mcp-protocol-version': this.#version,
      ...(this.#sessionId !== null && { 'mcp-session-id': this.#sessionId }),
    };
  }

  #record(
    level: DiagnosticRequest['level'],
    code: string,
    attributes: DiagnosticRequest['attributes'],
  ): void {
    emitOperationDiagnostic(this.#input.onDiagnostic, {
      level,
      component: `connector-${this.#purpose}`,
      code,
      attributes: { stage: this.#stage, ...attributes },
    });
  }
}
