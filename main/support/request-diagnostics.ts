/*
 * Writes diagnostic events for operations and for the HTTP requests made within them. An
 * operation's context lives in asynchronous storage, so code deep in its calls can record under
 * the same request id without being handed it. The wrapped fetch emits one event before a request
 * and one after it, both through the shared emitter, which adds the context. Addresses are reduced
 * to fixed labels and response ids are filtered, while errors and responses go back to the caller
 * unchanged.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { performance } from 'node:perf_hooks';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import type { DiagnosticRequest, RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { Clock } from './clock.ts';
import { isCancellation, operationFailure, transportFailureDetails } from './operation-failure.ts';
import type { HttpFetch } from './response-body.ts';

/** Follows one product request, background pass or relayed engine request across its asynchronous calls. */
export interface OperationContext {
  readonly requestId: string;
  /** Set once the operation turns out to serve a tool call. */
  callId: string | null;
  readonly operation?: string;
}

/**
 * Holds the context object itself, not a copy, so a `callId` set midway shows in the events
 * recorded after that.
 */
const operations = new AsyncLocalStorage<OperationContext>();

export function withOperationContext<Result>(context: OperationContext, run: () => Result): Result {
  return operations.run(context, run);
}

/** Records an event with the fields of the current operation. Recording never disturbs what is recorded. */
export function emitOperationDiagnostic(
  record: RecordDiagnostic | undefined,
  event: DiagnosticRequest,
): void {
  try {
    // The event's own attributes come last and win over the context's. Outside an operation there
    // is no store, and spreading undefined adds nothing.
    record?.({ ...event, attributes: { ...operations.getStore(), ...event.attributes } });
  } catch {
    // The operation goes on without its diagnostic.
  }
}

/**
 * Begins a context with a fresh request id. Inside another operation it hides the outer context
 * until `run` has settled.
 */
export function diagnoseBackgroundOperation<Result>(
  operation: string,
  run: () => Promise<Result>,
): Promise<Result> {
  return withOperationContext({ requestId: randomUUID(), callId: null, operation }, run);
}

export function diagnoseProductRequest<Result>(
  operation: string,
  record: RecordDiagnostic | undefined,
  run: () => Promise<Result>,
): Promise<Result> {
  // The catch sits inside the operation, so the failure event still finds the context with its
  // request id and name.
  return diagnoseBackgroundOperation(operation, async () => {
    try {
      // Without the await, a rejection would pass by the catch and go unrecorded.
      return await run();
    } catch (error) {
      const cancelled = isCancellation(error);
      emitOperationDiagnostic(record, {
        component: 'product',
        code: cancelled ? 'request.cancelled' : 'request.failed',
        level: cancelled ? 'info' : 'error',
        attributes: { ...(cancelled ? { reason: 'cancelled' } : {}), ...safeErrorDetails(error) },
      });
      throw error;
    }
  });
}

// Endpoints that are worth telling apart; a path may hold identifiers, so no other is ever recorded.
const CLOUD_ENDPOINTS: ReadonlyMap<string, string> = new Map([
  ['/functions/v1/achievement-sync', 'achievement-sync'],
  ['/functions/v1/gateway-capability', 'gateway-capability'],
  ['/functions/v1/search-gateway', 'search-gateway'],
  ...[
    'check_cache_refresh_revisions',
    'check_cache_refresh_revisions_v2',
    'check_cache_refresh_revisions_v3',
    'check_cache_refresh_revisions_v4',
    'check_cache_refresh_revisions_v5',
    'check_cache_refresh_head_v1',
    'read_cache_refresh_page',
    'read_cache_refresh_diff_v1',
    'read_cache_refresh_receipt_v1',
    'check_cache_feed_head_v1',
    'read_cache_feed_bootstrap_v1',
    'read_cache_feed_page_v1',
    'received_dependency_source',
    'install_received_dependencies',
    'claim_task_agent',
  ].map((procedure) => [`/rest/v1/rpc/${procedure}`, procedure.replaceAll('_', '-')] as const),
  ['/rest/v1/rpc/list_due_task_agents_page', 'list-due-task-agents'],
  ['/auth/v1/token', 'auth-token'],
  ['/auth/v1/signup', 'auth-signup'],
  ['/auth/v1/user', 'auth-user'],
]);

// The first prefix that matches wins.
const STAGES = [
  [/^\/functions\/v1\/gateway-capability$/, 'authority-issuance'],
  [/^\/functions\/v1\/search-gateway/, 'search-gateway'],
  [/^\/auth\/v1\//, 'cloud-auth'],
  [/^\/rest\/v1\//, 'cloud-data'],
  [/^\/functions\/v1\//, 'cloud-function'],
] as const;

/**
 * Compared with the rounded duration: 999.4 ms counts as 999 and is quick, 999.5 ms counts as 1000
 * and is slow.
 */
const SLOW_CLOUD_REQUEST_MS = 1000;

/**
 * Reduces an address to two labels from fixed sets. One that cannot be parsed gives an empty path
 * and so `cloud-other` and `other`. The query is left out before the lookup.
 */
function describeTarget(address: string): { readonly stage: string; readonly endpoint: string } {
  const path = URL.parse(address)?.pathname ?? '';
  return {
    stage: STAGES.find(([pattern]) => pattern.test(path))?.[1] ?? 'cloud-other',
    endpoint: CLOUD_ENDPOINTS.get(path) ?? 'other',
  };
}

/**
 * Anchored at both ends, so one foreign character refuses the whole id: 32 lowercase hex digits
 * pass, 32 capital letters do not.
 */
const SAFE_DIAGNOSTIC_ID = /^(?:call_[A-Za-z0-9_-]{1,100}|[0-9a-f-]{16,80}|[0-9a-f]{16}-[A-Z]{3})$/;

/** An id that may stand in a log; anything else could carry content. */
export function safeDiagnosticId(value: string | null): string | null {
  return value !== null && SAFE_DIAGNOSTIC_ID.test(value) ? value : null;
}

/** Labels and times every request. Quick successes are only counted, and repeats of one failure written together. */
export function diagnosticFetch(
  fetcher: HttpFetch,
  record: RecordDiagnostic,
  now: Clock = () => performance.now(),
): HttpFetch {
  return async (url, init) => {
    const start = now();
    // Built once for each request, so that its events share an id even when no operation is
    // running and a random one is made.
    const target = {
      requestId: operations.getStore()?.requestId ?? randomUUID(),
      ...describeTarget(url),
    };
    const emit = (event: Omit<DiagnosticRequest, 'component'>) =>
      emitOperationDiagnostic(record, { component: 'cloud-http', ...event });
    emit({ code: 'request.started', level: 'debug', summarize: ['stage', 'endpoint'], attributes: target });
    try {
      const response = await fetcher(url, init);
      // Taken when the response arrives, before its body is read here, so a slow download does not
      // count.
      const durationMs = Math.round(now() - start);
      // A failed response may be coalesced; a slow success gets neither `summarize` nor coalescing
      // and stands alone.
      emit({
        code: 'request.headers',
        level: response.ok ? 'info' : 'error',
        coalesce: !response.ok,
        ...(response.ok && durationMs < SLOW_CLOUD_REQUEST_MS
          ? { summarize: ['stage', 'endpoint', 'httpStatus'] }
          : {}),
        attributes: { ...target, ...describeResponse(response, durationMs) },
      });
      return response;
    } catch (error) {
      const cancelled = isCancellation(error);
      // Later spreads overwrite earlier ones, so the reason `cancelled` stands last to replace any
      // other reason.
      emit({
        code: cancelled ? 'request.cancelled' : 'request.failed',
        level: cancelled ? 'info' : 'error',
        coalesce: true,
        attributes: {
          ...target,
          durationMs: Math.round(now() - start),
          ...operationFailure(error),
          ...safeErrorDetails(error),
          ...transportFailureDetails(error),
          ...(cancelled ? { reason: 'cancelled' } : {}),
        },
      });
      throw error;
    }
  };
}

/**
 * Missing or unacceptable id headers become null. Only a response that is not ok gets failure
 * details, derived from its status alone.
 */
function describeResponse({ ok, status, headers }: Response, durationMs: number) {
  return {
    httpStatus: status,
    durationMs,
    gatewayRequestId: safeDiagnosticId(headers.get('x-ostrel-gateway-request-id')),
    serverRequestId: safeDiagnosticId(headers.get('x-request-id')),
    edgeRequestId: safeDiagnosticId(headers.get('sb-request-id')),
    cfRay: safeDiagnosticId(headers.get('cf-ray')),
    ...(ok ? {} : operationFailure({ status })),
  };
}
