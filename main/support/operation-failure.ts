/*
 * Turns a thrown value into a reason with an HTTP status, an answer on whether it was a
 * cancellation, or a summary of what the transport reported. Classification walks the chain of
 * causes from the outside in and weighs a proxy's refusal and a few special wordings before the
 * status, and the status before the remaining text. The transport summary takes a wider walk that
 * also follows the attempts in `errors`, and passes on codes and names from fixed lists only. Both
 * walks are capped and stop at repeats.
 */
import { isIP } from 'node:net';

// One vocabulary for why an operation failed. It reads whatever was thrown, and reading never fails.

export type OperationFailureReason =
  | 'unsupported-media-type'
  | 'filesystem-unsupported'
  | 'unauthenticated'
  | 'forbidden'
  | 'rate-limited'
  | 'upstream-unavailable'
  | 'timeout'
  | 'cancelled'
  | 'dns'
  | 'tls'
  | 'network'
  | 'configuration-unavailable'
  | 'invalid-data'
  | 'http-error'
  | 'unclassified';

interface OperationFailure {
  readonly reason: OperationFailureReason;
  /**
   * Null when no status was found, and also when a proxy refused, since that status is not the
   * server's.
   */
  readonly httpStatus: number | null;
}

/**
 * Counts the failure itself, so at most three causes below it are read.
 */
const MAX_CAUSE_DEPTH = 4;
/**
 * Applies to each code, name and message separately, before they are joined.
 */
const MAX_TEXT_LENGTH = 4000;

/** A property of something thrown; one that cannot be read counts as absent. */
function read(value: object, key: string): unknown {
  try {
    return (value as Readonly<Record<string, unknown>>)[key];
  } catch {
    return undefined;
  }
}

/** The failure and its causes, as far as they are objects. A circle ends at its first repeat. */
function* causes(error: unknown): Generator<object> {
  const visited = new Set<unknown>();
  let current = error;
  while (typeof current === 'object' && current !== null && !visited.has(current)) {
    visited.add(current);
    yield current;
    // Leaves before the next cause is read.
    if (visited.size === MAX_CAUSE_DEPTH) return;
    current = read(current, 'cause');
  }
}

/**
 * Joins code, name and message of the whole chain into one text for the patterns, outermost first.
 */
function describe(error: unknown): { readonly text: string; readonly status: number | null } {
  const texts: string[] = [];
  let status: number | null = null;
  let last: unknown = error;
  let count = 0;
  for (const value of causes(error)) {
    count += 1;
    for (const key of ['code', 'name', 'message']) {
      const text = read(value, key);
      if (typeof text === 'string') texts.push(text.slice(0, MAX_TEXT_LENGTH));
    }
    // The innermost valid status wins: a 502 caused by a 404 gives 404. A cause without one keeps
    // what was found further out.
    status = httpFailureStatus(read(value, 'status')) ?? status;
    last = read(value, 'cause');
  }
  // The chain yields objects only, so a string that was thrown itself, or that ends the chain as a
  // cause, is added here. It counts as a level of its own and is dropped after four objects.
  if (typeof last === 'string' && count < MAX_CAUSE_DEPTH) texts.push(last.slice(0, MAX_TEXT_LENGTH));
  return { text: texts.join(' '), status };
}

/**
 * Anything outside 400 to 599 is no failure status, so a 302 counts as none.
 */
function httpFailureStatus(value: unknown): number | null {
  return typeof value === 'number' && value >= 400 && value <= 599 ? value : null;
}

const STATUS_IN_TEXT =
  /(?:status(?:\s+code)?|http|returned|failed:)(?:\s*[:=])?\s*(?<status>[45]\d\d)(?!\w)/i;

/** True when a line holds the words in this order. An expression would take quadratic time over a hostile text. */
function holdsInOrder(text: string, ...words: readonly string[]): boolean {
  return text
    .toLowerCase()
    .split(/[\n\r\u2028\u2029]/)
    .some((line) => {
      // Each search starts behind the previous word, so "unsupported kind of media and type"
      // matches, while the same words in another order do not. A miss ends `every` at once, so the
      // wrong `from` it leaves is never used.
      let from = 0;
      return words.every((word) => {
        const at = line.indexOf(word, from);
        from = at + word.length;
        return at !== -1;
      });
    });
}

/**
 * Statuses that name a reason by themselves; those from 500 up are handled in `classify`.
 */
const STATUS_REASONS: ReadonlyMap<number, OperationFailureReason> = new Map([
  [401, 'unauthenticated'],
  [403, 'forbidden'],
  [429, 'rate-limited'],
]);

// The first that holds decides.
const TEXT_REASONS: readonly (readonly [OperationFailureReason, (text: string) => boolean])[] = [
  ['timeout', (text) => /timed?\s*out/i.test(text)],
  ['cancelled', (text) => /abort|cancel/i.test(text)],
  ['dns', (text) => /ENOTFOUND|EAI_AGAIN|DNS|resolve host/i.test(text)],
  ['tls', (text) => /certificate|CERT_|TLS|SSL/i.test(text)],
  ['network', (text) => /ECONNREFUSED|ECONNRESET|fetch failed|\b(?:network|socket)\b/i.test(text)],
  [
    'unauthenticated',
    (text) =>
      /unauthenticated|unauthorized|authentication|invalid.(?:capability|jwt)|authorization error/i.test(
        text,
      ),
  ],
  ['forbidden', (text) => /forbidden|permission.denied|EACCES|EPERM|not.authorized/i.test(text)],
  [
    'configuration-unavailable',
    (text) =>
      /configuration.unavailable/i.test(text) ||
      holdsInOrder(text, 'policy', 'unavailable') ||
      holdsInOrder(text, 'scope', 'unavailable'),
  ],
  [
    'invalid-data',
    (text) =>
      /ZodError|SyntaxError|invalid.json|schema/i.test(text) ||
      holdsInOrder(text, 'exceeds', 'bound') ||
      holdsInOrder(text, 'exceeds', 'limit'),
  ],
];

/** The HTTP client reports a refused tunnel as an abort of its own. */
const PROXY_RESPONSE = /^Proxy response \((\d{3})\)/;

/** The status with which a proxy answered in place of the server; null for any other failure. */
export function proxyRefusal(error: unknown): number | null {
  // The refusal is often wrapped, for example in "fetch failed", so the causes are searched too.
  for (const value of causes(error)) {
    const status = PROXY_RESPONSE.exec(String(read(value, 'message')))?.[1];
    if (status !== undefined) return Number(status);
  }
  return null;
}

export function operationFailure(error: unknown): OperationFailure {
  // Must come first: the refusal's name and code speak of an abort, and the text patterns would
  // call it cancelled.
  if (proxyRefusal(error) !== null) return { reason: 'network', httpStatus: null };
  const { text, status: given } = describe(error);
  // Comes before the status, so a 500 with this wording is still reported as an unsupported media
  // type.
  if (/file part media type/i.test(text) || holdsInOrder(text, 'unsupported', 'media', 'type')) {
    return { reason: 'unsupported-media-type', httpStatus: given };
  }
  const told = STATUS_IN_TEXT.exec(text)?.groups?.['status'];
  // A status in the text counts only when no object in the chain carries one: "status code 503"
  // then gives 503.
  const status = given ?? (told === undefined ? null : Number(told));
  // With a status the failure came from a server, so the same code beside a 500 is left to
  // `classify`.
  if (status === null && /\b(?:EOPNOTSUPP|ENOTSUP)\b/.test(text)) {
    return { reason: 'filesystem-unsupported', httpStatus: null };
  }
  return { reason: classify(text, status), httpStatus: status };
}

/**
 * A telling status beats the text: 401 with "timed out" is unauthenticated. Others, such as 404,
 * let the text decide first and fall back to `http-error`.
 */
function classify(text: string, status: number | null): OperationFailureReason {
  const byStatus =
    STATUS_REASONS.get(status ?? 0) ?? (status !== null && status >= 500 ? 'upstream-unavailable' : null);
  const byText = () => TEXT_REASONS.find(([, holds]) => holds(text))?.[0];
  return byStatus ?? byText() ?? (status === null ? 'unclassified' : 'http-error');
}

type TransportPhase = 'dns' | 'connect' | 'tls' | 'headers' | 'body' | 'cancelled' | 'unknown';

/**
 * Also the list of codes that may be reported. Those mapped to `unknown` are reported but say
 * nothing about the phase, as they can occur in more than one.
 */
const TRANSPORT_PHASES: ReadonlyMap<unknown, TransportPhase> = new Map([
  ['ENOTFOUND', 'dns'],
  ['EAI_AGAIN', 'dns'],
  ['ECONNREFUSED', 'connect'],
  ['ENETUNREACH', 'connect'],
  ['EHOSTUNREACH', 'connect'],
  ['UND_ERR_CONNECT_TIMEOUT', 'connect'],
  ['ETIMEDOUT', 'unknown'],
  ['ECONNRESET', 'unknown'],
  ['EPIPE', 'unknown'],
  ['UND_ERR_SOCKET', 'unknown'],
  ['UND_ERR_HEADERS_TIMEOUT', 'headers'],
  ['UND_ERR_BODY_TIMEOUT', 'body'],
  ['CERT_HAS_EXPIRED', 'tls'],
  ['DEPTH_ZERO_SELF_SIGNED_CERT', 'tls'],
  ['SELF_SIGNED_CERT_IN_CHAIN', 'tls'],
  ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', 'tls'],
  ['UNABLE_TO_GET_ISSUER_CERT_LOCALLY', 'tls'],
  ['ERR_TLS_CERT_ALTNAME_INVALID', 'tls'],
  ['ERR_SSL_WRONG_VERSION_NUMBER', 'tls'],
  ['ERR_SSL_SSLV3_ALERT_HANDSHAKE_FAILURE', 'tls'],
  ['ERR_SSL_SSL/TLS_ALERT_HANDSHAKE_FAILURE', 'tls'],
  ['ABORT_ERR', 'cancelled'],
  ['UND_ERR_ABORTED', 'cancelled'],
] as const);

/**
 * Names outside this list are left out of the details, as a thrown value can carry any text as its
 * name.
 */
const TRANSPORT_NAMES: readonly unknown[] = [
  'Error',
  'TypeError',
  'AggregateError',
  'AbortError',
  'TimeoutError',
  'ConnectTimeoutError',
  'HeadersTimeoutError',
  'BodyTimeoutError',
  'SocketError',
];

/** True for an abort, wherever in the chain. A passed deadline is none, even when it wraps one. */
export function isCancellation(error: unknown): boolean {
  // Such a refusal has an abort's name and code, though nobody cancelled.
  if (proxyRefusal(error) !== null) return false;
  for (const value of causes(error)) {
    const name = read(value, 'name');
    // Decided by whichever is met first from the outside: a timeout around an abort is no
    // cancellation, an abort around a timeout is one.
    if (name === 'TimeoutError') return false;
    if (name === 'AbortError' || TRANSPORT_PHASES.get(read(value, 'code')) === 'cancelled') return true;
  }
  return false;
}

interface TransportFailureDetails {
  readonly transportCodes: string;
  readonly transportNames: string;
  readonly transportPhase: TransportPhase | 'multiple';
  readonly addressFamily: 'ipv4' | 'ipv6' | 'mixed' | 'unknown';
  readonly proxyStatus?: number;
}

/**
 * Limits the failures looked at in all, the first one included.
 */
const MAX_FAILURES = 8;

/** What the network said of a failed request: codes and kinds only, no addresses. */
export function transportFailureDetails(error: unknown): TransportFailureDetails {
  const codes = new Set<string>();
  const names = new Set<string>();
  const phases = new Set<TransportPhase>();
  const families = new Set<number>();
  const proxyStatus = proxyRefusal(error);
  for (const failure of relatedFailures(error)) {
    const code = read(failure, 'code');
    const phase = TRANSPORT_PHASES.get(code);
    if (phase !== undefined) codes.add(String(code));
    if (phase !== undefined && phase !== 'unknown') phases.add(phase);
    const name = read(failure, 'name');
    if (TRANSPORT_NAMES.includes(name)) names.add(String(name));
    const family = addressFamily(failure);
    if (family !== 0) families.add(family);
  }
  // A proxy's refusal counts as `connect` in place of the `cancelled` that its own code would
  // give. Without any known phase the default applies.
  const [phase = 'unknown'] = proxyStatus === null ? phases : (['connect'] as const);
  const [family] = families;
  return {
    transportCodes: [...codes].join(',') || 'unknown',
    transportNames: [...names].join(',') || 'unknown',
    transportPhase: phases.size > 1 ? 'multiple' : phase,
    addressFamily: families.size > 1 ? 'mixed' : family === 4 ? 'ipv4' : family === 6 ? 'ipv6' : 'unknown',
    ...(proxyStatus !== null && { proxyStatus }),
  };
}

/** The failure, its causes and the attempts it stands for, each once. */
function relatedFailures(error: unknown): ReadonlySet<object> {
  const found = new Set<object>();
  const waiting: unknown[] = [error];
  // The list grows while it is walked.
  for (const value of waiting) {
    // An object can be reached both as a cause and as an attempt; skipping repeats also ends
    // circles.
    if (typeof value !== 'object' || value === null || found.has(value)) continue;
    found.add(value);
    const attempts = read(value, 'errors');
    const related = [
      read(value, 'cause'),
      ...(Array.isArray(attempts) ? attempts.slice(0, MAX_FAILURES) : []),
    ];
    const present = related.filter((entry) => entry !== undefined && entry !== null);
    // The cause stands first, so it survives the cut. A failure with a cause and ten attempts has
    // one place taken and seven free: the cause and the first six attempts are added.
    waiting.push(...present.slice(0, MAX_FAILURES - waiting.length));
  }
  return found;
}

/**
 * Gives 4, 6 or, when unknown, 0. A stated family goes before the address, and `isIP` returns 0
 * for text that is no IP address, such as a host name.
 */
function addressFamily(failure: object): number {
  const family = read(failure, 'family');
  if (family === 4 || family === 'IPv4') return 4;
  if (family === 6 || family === 'IPv6') return 6;
  const address = read(failure, 'address');
  return typeof address === 'string' && address.length <= 64 ? isIP(address) : 0;
}
