/*
 * Builds the MemberCalls for transfers from plain options, after checking that the publishable key
 * grants no special privilege.
 */
import { assertUnprivilegedSupabaseCredential, normalizeBaseUrl } from '../../cloud/http.ts';
import { MemberCalls } from '../../cloud/transport.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { limitSilence } from '../../support/silence-limit.ts';

export interface TransferOptions {
  readonly supabaseUrl: string;
  readonly publishableKey: string;
  readonly getAccessToken: (signal?: AbortSignal) => Promise<string | null>;
  /** By default no transfer is recorded: it is no request to be timed and counted. */
  readonly fetch?: HttpFetch | undefined;
}

export function memberCalls(options: TransferOptions): MemberCalls {
  // The option is renamed to fetcher so that fetch in the default still means the global function;
  // under its own name the default would refer to itself and throw.
  const { supabaseUrl, publishableKey, getAccessToken, fetch: fetcher = limitSilence(fetch) } = options;
  assertUnprivilegedSupabaseCredential(publishableKey);
  return new MemberCalls({
    origin: normalizeBaseUrl(supabaseUrl),
    publishableKey,
    getAccessToken,
    fetch: fetcher,
  });
}
