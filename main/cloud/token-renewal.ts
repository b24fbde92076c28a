import { discardBody, type HttpFetch } from '../support/response-body.ts';
import { CloudSupabaseError } from './errors.ts';
import type { DesktopSessionController } from './session.ts';

const DATA_ROUTE = '/rest/v1/';

/**
 * Sends a call for data once more when the backend refuses its token before the token's date, as it does where this
 * computer's clock is slow. Such a refusal comes before any work is done, so a command may be sent again, too.
 */
export function renewingFetch(
  fetcher: HttpFetch,
  session: () => Pick<DesktopSessionController, 'renewalOf'>,
): HttpFetch {
  return async (url, init) => {
    const headers = url.includes(DATA_ROUTE) ? new Headers(init.headers) : null;
    const token = headers?.get('authorization')?.replace(/^Bearer /, '');
    const renew = token === undefined ? null : session().renewalOf(token);
    const response = await fetcher(url, init);
    if (response.status !== 401 || !headers || !renew) return response;
    const renewed = await renew(init.signal ?? undefined).catch((error: unknown) => {
      // A renewal that could not reach the cloud says nothing against the sign-in.
      if (!(error instanceof CloudSupabaseError && error.retryable)) return null;
      discardBody(response);
      throw error;
    });
    init.signal?.throwIfAborted();
    if (renewed === null) return response;
    discardBody(response);
    headers.set('authorization', `Bearer ${renewed}`);
    return fetcher(url, { ...init, headers });
  };
}
