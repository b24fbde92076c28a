// What the agent data broker, the `ostrel-data` command and the projection agree on.
import { isNamespace, isOpaqueId } from '../cloud/local-data.ts';
import { isWholeNumberWithin } from '../values/records.ts';

export const DATA_BROKER_ORIGIN_VARIABLE = 'OSTREL_DATA_BROKER_ORIGIN';
export const DATA_CAPABILITY_VARIABLE = 'OSTREL_DATA_CAPABILITY';
export const DATA_CAPABILITY_PREFIX = 'odb1_';
export const DATA_QUERY_PATH = '/v1/query';

/**
 * Feeds both the type below and the status schema in data-queries.ts, so a reason added here is
 * accepted there at once.
 */
export const STALE_REASONS = ['cache_changed', 'corrupt', 'publication_failed'] as const;
export type StaleReason = (typeof STALE_REASONS)[number];

/**
 * Counted on the encoded text, where each colon of an identifier takes three characters.
 */
const MAX_URI_LENGTH = 512;
const LOGICAL_URI = /^ostrel:\/\/([^/]+)\/([^/?#]+)@revision-([1-9]\d*)$/;

/**
 * BrokerResponseSchema takes messages of 1 to 256 characters, so a longer text here could not be
 * sent in an error response that fits it.
 */
export const BROKER_ERRORS = {
  snapshot_changed: {
    status: 409,
    message:
      'Local data changed before this request completed. Retry against the refreshed snapshot. For read, rerun list or grep to get the current record URI. If retries keep failing, report that local data is still refreshing.',
  },
  cancelled: { status: 499, message: 'The local data request was cancelled.' },
  integrity_failed: { status: 503, message: 'The local data snapshot failed integrity validation.' },
  internal: { status: 500, message: 'The local data broker could not complete the request.' },
  invalid_request: { status: 400, message: 'The local data request is invalid.' },
  not_found: { status: 404, message: 'The requested Ostrel record was not found in this snapshot.' },
  resource_exhausted: { status: 413, message: 'The local data request exceeded a configured bound.' },
  unauthenticated: {
    status: 401,
    message: 'The local data capability is missing, invalid, expired, or revoked.',
  },
  unavailable: { status: 503, message: 'The authorized local data snapshot is unavailable.' },
} as const;

export type BrokerErrorCode = keyof typeof BROKER_ERRORS;

/** Only its code and fixed message reach a client, never its cause. */
export class AgentDataBrokerError extends Error {
  override readonly name = 'AgentDataBrokerError';
  readonly code: BrokerErrorCode;

  /**
   * The text is looked up by the code, so a caller can attach a cause but no wording of its own.
   */
  constructor(code: BrokerErrorCode, options?: ErrorOptions) {
    super(BROKER_ERRORS[code].message, options);
    this.code = code;
  }
}

/**
 * Does nothing without a signal. The flag is read only at the moment of the call, so long work has
 * to call this again between its steps.
 */
export function throwIfCancelled(signal: { readonly aborted: boolean } | undefined): void {
  if (signal?.aborted) throw new AgentDataBrokerError('cancelled');
}

/** Names one record at one revision. */
export interface RecordReference {
  readonly logicalUri: string;
  readonly objectType: string;
  readonly id: string;
  readonly revision: number;
}

export function projectionLogicalUri(objectType: string, id: string, revision: number): string {
  return `ostrel://${objectType}/${encodeURIComponent(id)}@revision-${revision}`;
}

/** Null for anything but the one canonical spelling of a reference. */
export function decodeLogicalUri(logicalUri: string): RecordReference | null {
  // An overlong text yields false and one that does not match yields null; the empty array stands
  // in for both. The digits are then undefined and the revision becomes NaN, which the integer
  // test below turns down.
  const [, objectType, encodedId = '', digits] =
    (logicalUri.length <= MAX_URI_LENGTH && LOGICAL_URI.exec(logicalUri)) || [];
  // The colon is the only character of an identifier that gets an escape.
  const id = encodedId.replaceAll('%3A', ':');
  const revision = Number(digits);
  // The pattern sets no upper end for the digits. Above the safe range different numbers run
  // together, as 9007199254740993 is read as 9007199254740992, so such a revision is refused.
  if (!isNamespace(objectType) || !isOpaqueId(id) || !Number.isSafeInteger(revision)) return null;
  // Building the URI again is what enforces the one spelling. A raw colon passes the pattern, but
  // `a:b` comes back as `a%3Ab`, which differs from the input, and the result is null.
  return projectionLogicalUri(objectType, id, revision) === logicalUri
    ? { logicalUri, objectType, id, revision }
    : null;
}

/** The bounds under which agents read the projection. */
export const DEFAULT_AGENT_DATA_BROKER_LIMITS = {
  maximumCapabilityLifetimeMilliseconds: 900_000,
  maximumCapabilities: 256,
  maximumManifestEntries: 100_000,
  maximumRequestBytes: 16_384,
  maximumResponseBytes: 2_097_152,
  maximumPatternCharacters: 512,
  maximumReadBytes: 1_048_576,
  maximumListResults: 200,
  maximumSearchMatches: 200,
  maximumSearchRecords: 100,
  maximumSearchOutputBytes: 262_144,
  maximumSearchLineBytes: 16_384,
  maximumRipgrepStdoutBytes: 2_097_152,
  maximumRipgrepStderrBytes: 16_384,
};

export type AgentDataBrokerLimits = Readonly<typeof DEFAULT_AGENT_DATA_BROKER_LIMITS>;

/**
 * Taken from the defaults, not from the limits being checked, so a bound that is absent there is
 * still looked at, as undefined.
 */
const LIMIT_NAMES = Object.keys(DEFAULT_AGENT_DATA_BROKER_LIMITS) as (keyof AgentDataBrokerLimits)[];

/**
 * Throws at the first rule that is broken: each bound by itself first, then the bounds against
 * each other. A changed default has to keep these relations too, such as search output (262,144)
 * within the response (2,097,152).
 */
export function assertAgentDataBrokerLimits(limits: AgentDataBrokerLimits): void {
  for (const name of LIMIT_NAMES) {
    if (!isWholeNumberWithin(limits[name], 1, Infinity)) {
      throw new RangeError(`${name} must be a positive safe integer.`);
    }
  }
  // All comparisons are worked out while the list is built, and the loop below throws for the
  // first false one. When several fail, their order here decides which message is seen.
  const rules: readonly (readonly [boolean, string])[] = [
    [
      limits.maximumCapabilityLifetimeMilliseconds <= 86_400_000,
      'Capability lifetime cannot exceed 24 hours.',
    ],
    [limits.maximumCapabilities <= 10_000, 'Capability count is unreasonably large.'],
    [
      limits.maximumListResults <= limits.maximumManifestEntries,
      'List results cannot exceed manifest entries.',
    ],
    [
      limits.maximumSearchRecords <= limits.maximumSearchMatches,
      'Search record count cannot exceed search matches.',
    ],
    [
      limits.maximumSearchOutputBytes <= limits.maximumResponseBytes,
      'Search output cannot exceed the response bound.',
    ],
    [limits.maximumReadBytes <= limits.maximumResponseBytes, 'Read output cannot exceed the response bound.'],
    [
      limits.maximumRipgrepStdoutBytes >= limits.maximumSearchOutputBytes,
      'Ripgrep stdout must accommodate bounded search output.',
    ],
  ];
  for (const [holds, message] of rules) if (!holds) throw new RangeError(message);
}
