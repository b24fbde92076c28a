/*
 * Serves one request on the capability route: it reads and checks the body, hands the request to a
 * local handler and answers with status 200, be it a result or a failure. `serve` is the path of
 * success, and what it throws is meant for `fail`. The steps depend on their order, because
 * reading sets the action and stage from which identification, the handler run and the diagnostics
 * are derived. A receipt in the shared store follows the request from pending to its outcome, and
 * a later `operation.diagnostics` request can look it up.
 */
import {
  CapabilityFailure,
  capabilityDiagnosticCause,
  capabilityFailureRefusedBeforeActing,
  safeCapabilityFailure,
} from '../../contracts/agents/failures.ts';
import {
  CapabilityDiagnosticLookupSchema,
  CapabilityDiagnosticsSchema,
  type CapabilityDiagnostics,
} from '../../contracts/agents/operation-diagnostics.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { MAX_CAPABILITY_REQUEST_BYTES, requestTraits } from '../../governance/bridge.ts';
import { readRequestBody } from '../../support/loopback-server.ts';
import { safeDiagnosticId } from '../../support/request-diagnostics.ts';
import type { RelayCall } from './call.ts';
import type { LocalRequestHandler } from './options.ts';
import type { CapabilityDiagnosticStore } from './receipts.ts';

/**
 * Must stay lower case, because `#read` looks it up with `in` among the headers, whose names Node
 * has lowercased.
 */
export const RESULT_TRANSFER_HEADER = 'x-ostrel-result-transfer';
const FAILURE_CONTRACT_HEADER = 'x-ostrel-failure-contract';
const MATERIALIZE = 'connector.materialize';

const MAX_CONNECTOR_RESULT_BYTES = 40 * 1024 * 1024;
const MAX_TRANSFER_BYTES = 64 * 1024 * 1024;
/**
 * Seven days in milliseconds (7 × 24 × 3,600,000); a longer duration is reported as this value.
 */
const MAX_DURATION_MS = 604_800_000;
const KEEP_ALIVE_INTERVAL_MS = 30_000;

/** One request on the capability route. Whatever happens after admission is answered with status 200. */
export class CapabilityExchange {
  readonly #call: RelayCall;
  readonly #receipts: CapabilityDiagnosticStore;
  readonly #wantsDiagnostics: boolean;
  #callId: string | undefined;
  /**
   * True once the store has accepted the receipt. Until then `#note` does nothing, so a body that
   * cannot be read or parsed leaves no receipt.
   */
  #hasReceipt = false;

  constructor(call: RelayCall, receipts: CapabilityDiagnosticStore) {
    this.#call = call;
    this.#receipts = receipts;
    this.#wantsDiagnostics = call.header(FAILURE_CONTRACT_HEADER) === '2';
    // The headers are set this early because a long action sends its headers before the handler
    // runs, and after that none can be added.
    if (this.#wantsDiagnostics) {
      call.response.setHeader(FAILURE_CONTRACT_HEADER, '2');
      call.response.setHeader('x-ostrel-request-id', call.context.requestId);
    }
  }

  async serve(handle: LocalRequestHandler): Promise<void> {
    const call = this.#call;
    const request = await this.#read();
    // A lookup that does not fit its schema counts as an ordinary request: it gets a receipt if it
    // qualifies, and the handler's own answer is returned.
    const lookup =
      call.action === 'operation.diagnostics'
        ? CapabilityDiagnosticLookupSchema.safeParse(request).data
        : undefined;
    this.#identify(request, lookup === undefined);
    // Reading the body was a wait, so the member's rights are asked for again before the handler
    // starts.
    call.assertAuthorized();
    const answer = await this.#run(handle, request);
    // The weaker check is enough here: work already done is handed out even if authorization is
    // `unavailable` by now, but not if it is `false` or the relay has closed.
    call.access.assertOwned();
    // For a lookup the handler only confirmed that the chat is the member's.
    if (lookup) return call.answer(200, this.#receipts.read(lookup.requestId, lookup.sessionId));
    const { ok, isError, error } = fieldsOf(answer);
    const reported = fieldsOf(error)['diagnostics'];
    // `{ ok: false }` and `{ isError: true }` count as failed. An answer with neither mark, even
    // one without `ok`, counts as succeeded.
    this.#note(
      ok === false || isError === true ? 'failed' : 'succeeded',
      this.#diagnostics(
        undefined,
        reported ? CapabilityDiagnosticsSchema.safeParse(reported).data : undefined,
      ),
    );
    call.answer(200, answer);
  }

  fail(error: unknown): void {
    const known = error instanceof CapabilityFailure ? error : undefined;
    // Used for errors that are not a `CapabilityFailure`, such as a JSON syntax error, so their
    // own text never becomes the code.
    const fallback =
      this.#call.action === 'task.completion.context' ? 'completion_unavailable' : 'unavailable';
    const diagnostics = this.#diagnostics(error, known?.diagnostics);
    this.#note('failed', diagnostics);
    const failure = new CapabilityFailure(
      known?.code ?? fallback,
      this.#wantsDiagnostics ? diagnostics : undefined,
    );
    this.#call.answer(200, safeCapabilityFailure(failure));
  }

  async #read(): Promise<unknown> {
    const call = this.#call;
    // The limit has to be picked by header, since the action is not known until the body is read.
    // The checks below then hold the header against the action.
    const limit =
      call.header(RESULT_TRANSFER_HEADER) === MATERIALIZE ? MAX_TRANSFER_BYTES : MAX_CONNECTOR_RESULT_BYTES;
    const body = await readRequestBody(call.request, limit);
    if (!body) throw new CapabilityFailure('limit_exceeded');
    // Set before parsing, so that malformed JSON is reported as a validation failure and not as
    // one of admission.
    call.stage = 'request-validation';
    const request: unknown = JSON.parse(body.toString());
    const { action } = fieldsOf(request);
    call.action = typeof action === 'string' ? action : undefined;
    if (action === MATERIALIZE) return request;
    // Without this check any action could raise its reading limit from 40 to 64 MiB by sending the
    // header. Its mere presence is refused, whatever its value.
    if (RESULT_TRANSFER_HEADER in call.request.headers) throw new CapabilityFailure('invalid_arguments');
    if (body.byteLength > MAX_CAPABILITY_REQUEST_BYTES) throw new CapabilityFailure('limit_exceeded');
    return request;
  }

  #identify(request: unknown, needsReceipt: boolean): void {
    const { context } = this.#call;
    const fields = fieldsOf(request);
    const sessionId = ChatIdSchema.safeParse(fields['sessionId']).data;
    // A request without a valid session id is not refused here; it goes on to the handler without
    // a receipt.
    if (sessionId === undefined) return;
    this.#callId = fields['callId'] ? ChatIdSchema.safeParse(fields['callId']).data : undefined;
    if (this.#callId !== undefined) context.callId = safeDiagnosticId(this.#callId);
    if (!needsReceipt || !this.#wantsDiagnostics) return;
    this.#hasReceipt = this.#receipts.start(context.requestId, sessionId, this.#diagnostics());
    // `#hasReceipt` is false at this point, so the refusal that follows changes nothing in the
    // store.
    if (!this.#hasReceipt) throw new CapabilityFailure('invalid_arguments');
  }

  async #run(handle: LocalRequestHandler, request: unknown): Promise<unknown> {
    const call = this.#call;
    let keepAlive: NodeJS.Timeout | undefined;
    // It may outlast the time that the plugin's HTTP client waits for headers or for the next byte.
    if (requestTraits(call.action).long) {
      call.beginJson();
      call.keepAlive(' ');
      keepAlive = setInterval(() => call.keepAlive(' '), KEEP_ALIVE_INTERVAL_MS).unref();
    }
    // Must come before the note, which derives its stage from it. From here on a failure may have
    // had effects.
    call.stage = 'capability-handler';
    this.#note('pending', this.#diagnostics());
    try {
      // The `await` keeps the filler running until the handler settles; a bare `return` would
      // clear the timer at once.
      return await handle(request, call.signal);
    } finally {
      clearInterval(keepAlive);
    }
  }

  #note(status: 'pending' | 'succeeded' | 'failed', diagnostics: CapabilityDiagnostics): void {
    if (this.#hasReceipt) this.#receipts.update(this.#call.context.requestId, status, diagnostics);
  }

  /** How far the request got, overlaid by what its handler knows better. */
  #diagnostics(error?: unknown, reported?: CapabilityDiagnostics): CapabilityDiagnostics {
    const { response, context, durationMs, disconnected, invalidated } = this.#call;
    const stage = diagnosticStage(this.#call);
    const cause = capabilityDiagnosticCause(error);
    // An ordinary error during `connector.execute` gives `unknown`, since the connector may have
    // acted. The same error during validation or an `approval.` action gives `not_started`.
    const mayHaveActed =
      this.#call.stage === 'capability-handler' &&
      stage !== 'approval_wait' &&
      !(error instanceof CapabilityFailure && capabilityFailureRefusedBeforeActing(error.code));
    // Order matters: what the handler reported replaces the values above it, but the request id
    // comes last and stays the relay's own.
    return {
      origin: 'capability_bridge',
      stage,
      cause,
      ...(cause === 'cancelled' && { cancellationSource: 'unknown' }),
      ...(response.headersSent && { httpStatus: response.statusCode, statusLayer: 'bridge' }),
      ...(this.#callId !== undefined && { callId: this.#callId }),
      durationMs: Math.min(durationMs, MAX_DURATION_MS),
      disconnected,
      invalidated,
      execution: mayHaveActed ? 'unknown' : 'not_started',
      recovery: 'inspect_operation_status',
      ...reported,
      requestId: context.requestId,
    };
  }
}

function diagnosticStage({ stage, action }: RelayCall): CapabilityDiagnostics['stage'] {
  if (stage !== 'capability-handler') {
    return stage === 'request-validation' ? 'request_validation' : 'local_admission';
  }
  if (action?.startsWith('approval.')) return 'approval_wait';
  if (action === 'connector.execute') return 'connector_execution';
  return action === MATERIALIZE ? 'connector_materialization' : 'capability_handler';
}
