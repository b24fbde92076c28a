/*
 * Holds the failures that product tools and their transport can raise, each with a fixed message
 * that is fit to show. Refusals and failures of an operation carry a code, optional field issues,
 * and what is known about whether the write was saved; a failed request carries a transport code
 * with an HTTP status instead. The original error travels only as `cause`, apart from the message.
 * `refusal` and `invalidField` are shortcuts for the common operation errors, and
 * `asSafeProductMcpTransportError` turns anything thrown into a transport error.
 */
import { isAbortError } from '../contracts/values/errors.ts';
import type { JsonValue } from '../contracts/values/json.ts';
import type { TaskRecord } from '../repositories/records.ts';

/**
 * The keys are the list of codes: both the code type and the failure envelope's enum derive from
 * them, so renaming one changes what agents receive.
 */
export const PRODUCT_MCP_SAFE_MESSAGES = {
  conflict: 'The operation conflicts with the current authoritative record.',
  failed_precondition: "The operation cannot run in the record's current state.",
  internal: 'The Ostrel product operation could not be completed safely.',
  invalid_argument: 'The product tool arguments are invalid.',
  not_found: 'The requested Ostrel record was not found.',
  permission_denied: 'The current user is not permitted to perform this operation.',
  rate_limited: 'The product operation is temporarily rate limited.',
  stale_revision: 'The record changed after it was read. Refresh it before retrying.',
  unauthenticated: 'The local product capability is invalid, expired, or session-mismatched.',
  unavailable: 'The authoritative Ostrel application service is unavailable.',
  unsupported_schema_version: 'The product tool contract version is unsupported.',
} as const;
export type ProductMcpErrorCode = keyof typeof PRODUCT_MCP_SAFE_MESSAGES;

/** Refusals: only these codes prove that nothing was written. */
export const NOT_COMMITTED_CODES: ReadonlySet<ProductMcpErrorCode> = new Set([
  'stale_revision',
  'invalid_argument',
  'permission_denied',
  'unauthenticated',
  'not_found',
  'failed_precondition',
  'conflict',
]);

/**
 * Narrower than the envelope's commit state, which also has `not_applicable`.
 */
export type CommitState = 'not_committed' | 'committed' | 'unknown';
/**
 * Values may be anything at this point; `failureEnvelope` later drops the ones that are not short
 * strings, finite numbers, booleans or null.
 */
export type FailureDetails = Readonly<Record<string, unknown>>;

/**
 * The last three fields let an issue show the value the caller expected, the one found and the one
 * wanted.
 */
export interface FieldIssue {
  readonly field: string;
  readonly message: string;
  readonly before?: JsonValue;
  readonly current?: JsonValue;
  readonly after?: JsonValue;
}

interface ApplicationErrorOptions {
  readonly cause?: unknown;
  readonly issues?: readonly FieldIssue[] | undefined;
  readonly commitState?: CommitState | undefined;
  /** Reason codes, counts and identifiers. The agent reads them. */
  readonly details?: FailureDetails | undefined;
  /** The task that a "stale_revision" is about, as it is now. */
  readonly currentTask?: TaskRecord | undefined;
}

/** A refusal or failure of a product operation. Its cause never reaches an agent. */
export class ProductMcpApplicationError extends Error {
  override readonly name = 'ProductMcpApplicationError';
  readonly code: ProductMcpErrorCode;
  readonly issues: readonly FieldIssue[] | undefined;
  readonly commitState: CommitState | undefined;
  readonly details: FailureDetails;
  readonly currentTask: TaskRecord | undefined;

  constructor(code: ProductMcpErrorCode, options: ApplicationErrorOptions = {}) {
    // The message comes from the table alone, so text from the cause cannot slip into it.
    super(PRODUCT_MCP_SAFE_MESSAGES[code], { cause: options.cause });
    this.code = code;
    this.issues = options.issues;
    // A state given by the caller wins. Otherwise a refusal code such as `conflict` implies
    // `not_committed`, while `internal`, `rate_limited`, `unavailable` and
    // `unsupported_schema_version` leave it undefined, because those codes alone do not prove that
    // nothing was written.
    this.commitState = options.commitState ?? (NOT_COMMITTED_CODES.has(code) ? 'not_committed' : undefined);
    this.details = options.details ?? {};
    this.currentTask = options.currentTask;
  }
}

/**
 * The `reason` ends up in the details, where `failureEnvelope` reads it to choose the recovery
 * advice. Without a hint the key is left out altogether.
 */
export function refusal(
  code: ProductMcpErrorCode,
  reason: string,
  hint?: string,
): ProductMcpApplicationError {
  return new ProductMcpApplicationError(code, { details: { reason, ...(hint !== undefined && { hint }) } });
}

/**
 * Gives no reason in the details, so the agent learns what is wrong from the single issue.
 */
export function invalidField(field: string, message: string): ProductMcpApplicationError {
  return new ProductMcpApplicationError('invalid_argument', { issues: [{ field, message }] });
}

/** A port returned a record that the call has no right to. */
export class ProductMcpAuthorizationBoundaryError extends Error {
  override readonly name = 'ProductMcpAuthorizationBoundaryError';

  constructor() {
    super('An application result crossed its capability organization boundary.');
  }
}

export class ProductMcpOutputBoundaryError extends Error {
  override readonly name = 'ProductMcpOutputBoundaryError';
  /**
   * A fixed reason on the error itself, since this class has no code or details.
   */
  readonly reason = 'aggregate_out_of_bounds';

  constructor() {
    super('The authoritative product result exceeded its safe output contract.');
  }
}

/**
 * Pairs each transport code with its HTTP status and fixed message; the keys also define the code
 * type below.
 */
export const TRANSPORT_FAILURES = {
  cancelled: { status: 499, message: 'The local product MCP request was cancelled.' },
  internal: { status: 500, message: 'The local product MCP could not complete the request.' },
  invalid_request: { status: 400, message: 'The local product MCP request is invalid.' },
  not_found: { status: 404, message: 'The local product MCP route was not found.' },
  resource_exhausted: { status: 413, message: 'The local product MCP request exceeded a configured bound.' },
  unauthenticated: {
    status: 401,
    message: 'The local product MCP capability is missing, invalid, expired, or revoked.',
  },
  unavailable: { status: 503, message: 'The local product MCP is unavailable.' },
} as const;
export type ProductMcpTransportErrorCode = keyof typeof TRANSPORT_FAILURES;

/** The request never got to a tool's answer. A tool that refuses is not a transport error. */
export class ProductMcpTransportError extends Error {
  override readonly name = 'ProductMcpTransportError';
  readonly code: ProductMcpTransportErrorCode;

  constructor(code: ProductMcpTransportErrorCode, cause?: unknown) {
    super(TRANSPORT_FAILURES[code].message, { cause });
    this.code = code;
  }
}

/**
 * An error that already has a transport code keeps it. An abort becomes `cancelled` with status
 * 499, and anything else, even a thrown value that is not an Error, becomes `internal` with status
 * 500. The original stays available as the cause.
 */
export function asSafeProductMcpTransportError(error: unknown): ProductMcpTransportError {
  if (error instanceof ProductMcpTransportError) return error;
  const aborted = isAbortError(error);
  return new ProductMcpTransportError(aborted ? 'cancelled' : 'internal', error);
}
