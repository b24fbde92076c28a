/*
 * Posts a capability request to the main process and sorts what comes back into a decoded reply or
 * a failure. The requester first calls `connect`, which sends and, for repeatable actions,
 * resends; `readReply` then bounds, decodes and classifies the body. Both write into one progress
 * record per call, from which `withDiagnostics` tells how far a failed request came. Only a
 * failure before the response headers arrive is retried here.
 */
import { randomUUID } from 'node:crypto';
import { APPROVAL_OBSERVE_HOLD_MS } from '../../contracts/agents/approval-requests.ts';
import {
  capabilityDiagnosticCause,
  CapabilityFailure,
  CapabilityFailureEnvelopeSchema,
  type CapabilityFailureCode,
} from '../../contracts/agents/failures.ts';
import type { CapabilityDiagnostics } from '../../contracts/agents/operation-diagnostics.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import {
  requestTraits,
  ScriptRunResultSchema,
  SkillAuthoringResultSchema,
  type CapabilityAction,
  type CapabilityBridge,
  type CapabilityRequestInput,
} from '../../governance/bridge.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { readBodyWithin, type HttpFetch } from '../../support/response-body.ts';
import { sleep } from '../../support/wait.ts';

const DEADLINE_MS = 10_000;
/**
 * Derived from the hold, so that a longer hold lengthens this deadline as well.
 */
const APPROVAL_OBSERVE_DEADLINE_MS = APPROVAL_OBSERVE_HOLD_MS + 15_000;
/**
 * The length is also the retry limit: three delays allow four sends.
 */
const RETRY_DELAYS_MS = [1000, 2000, 4000];
const MAX_REPLY_BYTES = 1_048_576;

/** Their replies are whole tool results, bounded where they are made. */
const CONNECTOR_CALLS: ReadonlySet<CapabilityAction> = new Set([
  'connector.execute',
  'connector.materialize',
]);

/**
 * Consulted only for an error status whose body holds no readable failure envelope.
 */
const CODES_BY_STATUS: ReadonlyMap<number, CapabilityFailureCode> = new Map([
  [400, 'invalid_arguments'],
  [401, 'session_expired'],
  [403, 'permission_denied'],
  [413, 'limit_exceeded'],
  [429, 'limit_exceeded'],
]);

/** Asks the main process. Resolves to its decoded reply, or rejects with a `CapabilityFailure`. */
export type RequestCapability = (request: CapabilityRequestInput, signal?: AbortSignal) => Promise<unknown>;

export type Pause = (milliseconds: number, signal?: AbortSignal) => Promise<void>;

interface Transport {
  readonly fetch?: HttpFetch;
  readonly pause?: Pause;
}

/** How far a request has come, for the diagnostics of its failure. */
type Progress = {
  /**
   * Writable, because the steps of a request fill it in as they go.
   */
  -readonly [Key in 'stage' | 'requestId' | 'callId' | 'httpStatus']?: CapabilityDiagnostics[Key];
};

/** Without a bridge every request fails, and so does every tool that needs one. */
export function capabilityRequester(
  bridge: CapabilityBridge | undefined,
  transport: Transport = {},
): RequestCapability {
  return async (request, signal) => {
    if (!bridge) throw new CapabilityFailure('session_expired');
    // A malformed call id is left out of the headers and diagnostics; it does not fail the
    // request.
    const callId = ChatIdSchema.safeParse('callId' in request ? request.callId : undefined).data;
    const progress: Progress = callId === undefined ? {} : { callId };
    try {
      const response = await connect(bridge, request, signal, progress, transport);
      return await readReply(request.action, response, progress);
    } catch (error) {
      // Under version 2 a cancellation also becomes a CapabilityFailure. Otherwise the caller's
      // own abort reason is thrown, and an unfamiliar error becomes `unavailable`.
      if (bridge.failureContractVersion === 2)
        throw withDiagnostics(error, progress, signal?.aborted === true);
      signal?.throwIfAborted();
      throw error instanceof CapabilityFailure ? error : new CapabilityFailure('unavailable');
    }
  };
}

/** The request or its reply was lost on the way; the main process has not refused it. */
export function isLostConnection(error: unknown): boolean {
  // A timeout that the main process reports about its own work does not count, since that request
  // did arrive. Only raw errors and failures diagnosed by this client qualify.
  const isOwn = !(error instanceof CapabilityFailure) || error.diagnostics?.origin === 'capability_client';
  return isOwn && ['network', 'timeout'].includes(capabilityDiagnosticCause(error));
}

async function connect(
  bridge: CapabilityBridge,
  request: CapabilityRequestInput,
  signal: AbortSignal | undefined,
  progress: Progress,
  { fetch: send = fetch, pause = sleep }: Transport,
): Promise<Response> {
  const { action } = request;
  const { repeatable, long } = requestTraits(action);
  const deadlineMs = action === 'approval.observe' ? APPROVAL_OBSERVE_DEADLINE_MS : DEADLINE_MS;
  for (let failures = 0; ; failures += 1) {
    signal?.throwIfAborted();
    // Each attempt has its own id, and the progress record keeps the last one.
    const requestId = randomUUID();
    progress.requestId = requestId;
    const headers = {
      authorization: `Bearer ${bridge.token}`,
      'content-type': 'application/json',
      ...(action === 'connector.materialize' && { 'x-ostrel-result-transfer': action }),
      ...(progress.callId !== undefined && { 'x-ostrel-tool-call-id': progress.callId }),
      ...(bridge.failureContractVersion === 2 && {
        'x-ostrel-failure-contract': '2',
        'x-ostrel-request-id': requestId,
      }),
    };
    try {
      // Each attempt gets a new deadline, so a short repeatable action can take 4 × 10 seconds
      // plus 7 seconds of pauses before it fails. The signal goes on to cover the reading of the
      // body. A long action has only the caller's signal. A redirect is an error, so the bearer is
      // not carried to another address.
      return await send(bridge.url, {
        method: 'POST',
        redirect: 'error',
        headers,
        body: JSON.stringify(request),
        signal: long ? (signal ?? null) : deadlineSignal(deadlineMs, signal ? [signal] : []),
      });
    } catch (error) {
      // Failures 0, 1 and 2 find a delay; failure 3 finds undefined and ends the loop.
      const delay = RETRY_DELAYS_MS[failures];
      if (delay === undefined || !repeatable || signal?.aborted || !isLostConnection(error)) throw error;
      await pause(delay, signal);
    }
  }
}

async function readReply(action: CapabilityAction, response: Response, progress: Progress): Promise<unknown> {
  progress.stage = 'client_response';
  progress.httpStatus = response.status;
  if (!response.body) throw new CapabilityFailure('unavailable');
  const bytes = await readBodyWithin(response, CONNECTOR_CALLS.has(action) ? Infinity : MAX_REPLY_BYTES);
  if (!bytes) throw new CapabilityFailure('limit_exceeded');

  progress.stage = 'client_decode';
  const reply = parseJson(new TextDecoder().decode(bytes));
  // Must come before the search for a refusal, or a tool result with an `error` of its own could
  // be thrown as a failure of the request.
  if (response.ok && isToolResult(action, reply)) return reply;
  // A long action has sent its status before it knows whether it succeeds.
  const refusal = CapabilityFailureEnvelopeSchema.safeParse(reply).data?.error;
  if (refusal)
    throw new CapabilityFailure(refusal.code, 'diagnostics' in refusal ? refusal.diagnostics : undefined);
  if (!response.ok) {
    // Set back from decoding, since the status explains the failure. A 401 with the body "no"
    // would otherwise be diagnosed as an invalid response.
    progress.stage = 'client_response';
    const otherwise = action === 'task.completion.context' ? 'completion_unavailable' : 'unavailable';
    throw new CapabilityFailure(CODES_BY_STATUS.get(response.status) ?? otherwise);
  }
  // A successful status does not make `{ error: 'from a proxy' }` an answer: it has an error, but
  // not in the envelope's form.
  if (reply === undefined || (isPlainRecord(reply) && 'error' in reply))
    throw new CapabilityFailure('unavailable');
  return reply;
}

/** These results may hold an `error` of their own, which is for the model to read. */
function isToolResult(action: CapabilityAction, reply: unknown): boolean {
  if (action === 'skills.author') return SkillAuthoringResultSchema.safeParse(reply).success;
  if (action === 'script.run') return ScriptRunResultSchema.safeParse(reply).success;
  return CONNECTOR_CALLS.has(action) && isPlainRecord(reply) && Array.isArray(reply['content']);
}

function withDiagnostics(error: unknown, progress: Progress, cancelled: boolean): CapabilityFailure {
  const known = error instanceof CapabilityFailure ? error : undefined;
  // Diagnostics that came with a refusal are kept whole, even if the caller has cancelled
  // meanwhile.
  if (known?.diagnostics) return known;
  const { stage = 'client_connect', httpStatus } = progress;
  const code = cancelled ? 'cancelled' : (known?.code ?? 'unavailable');
  const found = stage === 'client_decode' ? 'invalid_response' : capabilityDiagnosticCause(error);
  // The progress is spread first, so the fields below win. A refused connection has no stage yet
  // and gives `unavailable`, stage `client_connect`, cause `network`.
  return new CapabilityFailure(code, {
    ...(progress as Partial<CapabilityDiagnostics>),
    origin: 'capability_client',
    stage,
    cause: code === 'cancelled' || code === 'limit_exceeded' ? code : found,
    ...(httpStatus !== undefined && { statusLayer: 'bridge' }),
    ...(cancelled && { cancellationSource: 'caller' }),
    execution: 'unknown',
    resultAvailability: 'unknown',
    recovery: cancelled ? 'stop' : 'inspect_operation_status',
  });
}
