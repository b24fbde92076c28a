import { isLoopbackHost } from '../../contracts/values/loopback-url.ts';
import { CloudSupabaseError } from '../errors.ts';

const REDIRECT_URL_LIMIT = 2048;

/** HTTPS, or plain HTTP that never leaves this computer. */
function isProtectedUrl(url: URL): boolean {
  return url.protocol === 'https:' || isLoopbackHttp(url);
}

export function isLoopbackHttp(url: URL): boolean {
  return url.protocol === 'http:' && isLoopbackHost(url);
}

/** The backend's origin, without a trailing "/". */
export function normalizeBaseUrl(text: string): string {
  const url = new URL(text);
  if (!isProtectedUrl(url)) {
    throw new CloudSupabaseError(
      'invalid_argument',
      'Supabase URL must use HTTPS, except for an explicit loopback development URL.',
    );
  }
  if (url.username || url.password || url.search || url.hash || url.pathname !== '/') {
    throw new CloudSupabaseError('invalid_argument', 'Supabase URL contains unsupported parts.');
  }
  return url.origin;
}

/** A web address to which the backend may send a member from an e-mail. */
export function normalizeAuthRedirectUrl(text: string): string {
  const url = text.length <= REDIRECT_URL_LIMIT && text.trim() === text ? URL.parse(text) : null;
  if (url === null || !isProtectedUrl(url) || url.username || url.password || url.hash) {
    throw new CloudSupabaseError('invalid_argument', 'The authentication redirect URL is invalid.');
  }
  return url.href;
}
