/**
 * Sorts the free text of a failed tool into a fixed set of codes by trying patterns in order. The
 * network pattern stands apart because isNetworkFailure also tests it alone, without the order of
 * the table.
 */
const NETWORK_FAILURE =
  /getaddrinfo|enotfound|eai_again|eai_fail|etimeout|etimedout|econnrefused|econnreset|enetunreach|ehostunreach|enetdown|fetch failed|socket hang up|unable to connect|dns error|failed to lookup address|error trying to connect|error sending request|connection refused|network is unreachable/i;

/** The first match decides. */
const FAILURES = [
  ['session_missing', /no conversation found|(?:session|thread) .{0,40}not found/i],
  [
    'context_full',
    /prompt is too long|context (?:window|length) (?:exceeded|is full)|context_length_exceeded/i,
  ],
  ['usage_limit', /usage limit|rate[ _-]?limit|quota exceeded|too many requests|\b(?:status|http)\s*429\b/i],
  [
    'not_signed_in',
    /not logged in|please run \/login|log ?in again|invalid api key|authentication[ _]failed|\b(?:status|http)\s*401\b|unauthori[sz]ed/i,
  ],
  ['shell_missing', /git[ -]?bash/i],
  ['network', NETWORK_FAILURE],
  ['cpu_unsupported', /\b3221225501\b|0xc000001d|\bsigill\b|illegal instruction/i],
  ['provider_unavailable', /overloaded|\b(?:status|http)\s*(?:529|503)\b|service unavailable/i],
  ['max_turns', /max[ _-]?turns/i],
] as const;

/** Classifies the free text in which an outside agent reports a failure. */
export function planFailureCode(text: string): (typeof FAILURES)[number][0] | 'tool_error' {
  // "rate_limited after getaddrinfo failed" fits two patterns and gives usage_limit, which stands
  // before network. Moving a row can therefore change the code for such mixed texts. The patterns
  // have no global flag, so a test leaves no state behind.
  return FAILURES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'tool_error';
}

export function isNetworkFailure(text: string): boolean {
  return NETWORK_FAILURE.test(text);
}
