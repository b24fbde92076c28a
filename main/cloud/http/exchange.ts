import { isAbortError } from '../../contracts/values/errors.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { CloudSupabaseError, mapCloudError } from '../errors.ts';
import { parseErrorPayload, parseSuccess } from './bounded-body.ts';
import { failedBeforeSubmission } from './submission.ts';

/** Sends one request and answers its JSON reply, or fails with the one cloud error. `fallback` is the operation's sentence. */
export async function exchangeJson(
  fetcher: HttpFetch,
  url: string,
  init: RequestInit,
  fallback: string,
): Promise<unknown> {
  const response = await fetcher(url, init).catch((cause: unknown) => {
    throw isPlainCancellation(cause, init.signal)
      ? cause
      : new CloudSupabaseError('unavailable', fallback, {
          cause,
          // Where redirects are followed, the first request may have arrived before this failure.
          requestNotSent: init.redirect === 'error' && failedBeforeSubmission(cause),
        });
  });
  if (response.ok) return parseSuccess(response);
  throw mapCloudError(response.status, await parseErrorPayload(response), fallback, {
    retryAfter: response.headers.get('retry-after'),
    correlationId: response.headers.get('x-request-id') ?? response.headers.get('sb-request-id'),
  });
}

/** A caller that changed its mind, in contrast to a deadline that passed. */
export function isPlainCancellation(error: unknown, signal: AbortSignal | null | undefined): error is Error {
  return signal?.aborted === true && isAbortError(error);
}
