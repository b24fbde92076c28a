/*
 * Turns the settings of a file transfer into the `MemberCalls` object that its requests go
 * through, with the backend address normalized on the way.
 */
import { assertUnprivilegedSupabaseCredential } from '../http/credential.ts';
import type { HttpFetch } from '../http/exchange.ts';
import { normalizeBaseUrl } from '../http/origin.ts';
import { MemberCalls } from '../transport/member-calls.ts';

export interface TransferOptions {
  readonly supabaseUrl: string;
  readonly publishableKey: string;
  readonly getAccessToken: (signal?: AbortSignal) => Promise<string | null>;
  /** The platform's own by default: a transfer is no request to be timed and counted. */
  readonly fetch?: HttpFetch | undefined;
}

export function memberCalls(options: TransferOptions): MemberCalls {
  const { supabaseUrl, publishableKey, getAccessToken, fetch: fetcher = fetch } = options;
  // Comes first, so that a privileged key stops the transfer before any object that could send it
  // exists.
  assertUnprivilegedSupabaseCredential(publishableKey);
  return new MemberCalls({
    origin: normalizeBaseUrl(supabaseUrl),
    publishableKey,
    getAccessToken,
    fetch: fetcher,
  });
}
