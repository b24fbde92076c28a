import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { CloudSupabaseError, type CloudErrorCode } from '../errors.ts';
import { assertUnprivilegedSupabaseCredential } from '../http/credential.ts';
import { boundedEdgeResponseJson } from '../http/edge-json.ts';
import { failedBeforeSubmission } from '../http/submission.ts';

const CODES: ReadonlyMap<number, CloudErrorCode> = new Map([
  [400, 'invalid_argument'],
  [401, 'unauthenticated'],
  [403, 'permission_denied'],
  [409, 'stale_revision'],
  [412, 'failed_precondition'],
  [429, 'rate_limited'],
]);

interface EdgeFunctionCall {
  readonly url: string;
  /** The member's. */
  readonly accessToken: string;
  readonly body: unknown;
  readonly maxReplyBytes: number;
  readonly fetcher?: HttpFetch | undefined;
  readonly signal?: AbortSignal | undefined;
  /** The sentence for a call without an answer. */
  readonly unreachable: string;
  /** Reads what the function says about a refusal: its sentence and whatever else callers need. */
  readonly refusal: (
    error: PlainRecord,
    status: number,
  ) => { readonly message: string; readonly code?: CloudErrorCode; readonly details?: unknown };
}

/** Calls a function of the backend as the member, and answers its JSON reply. */
export async function callEdgeFunction(call: EdgeFunctionCall): Promise<unknown> {
  const { url, accessToken, body, maxReplyBytes, fetcher = fetch, signal, unreachable, refusal } = call;
  assertUnprivilegedSupabaseCredential(accessToken);
  const response = await fetcher(url, {
    method: 'POST',
    headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    cache: 'no-store',
    credentials: 'omit',
    redirect: 'error',
    ...(signal && { signal }),
  }).catch((cause: unknown) => {
    signal?.throwIfAborted();
    const requestNotSent = failedBeforeSubmission(cause);
    throw new CloudSupabaseError('unavailable', unreachable, { cause, requestNotSent });
  });
  const reply = await boundedEdgeResponseJson(response, maxReplyBytes);
  if (response.ok) return reply;
  const { status } = response;
  const error = isPlainRecord(reply) && isPlainRecord(reply['error']) ? reply['error'] : {};
  const { message, code = CODES.get(status) ?? 'unavailable', details } = refusal(error, status);
  throw new CloudSupabaseError(code, message, {
    status,
    details,
    providerCode: typeof error['code'] === 'string' && error['code'] !== '' ? error['code'] : null,
    correlationId: error['requestId'],
  });
}
