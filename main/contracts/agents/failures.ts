import { z } from 'zod';
import {
  CAPABILITY_FAILURES,
  capabilityFailureEntry,
  type CapabilityFailureCode,
} from './capability-failure-table.ts';
import {
  CapabilityDiagnosticsSchema,
  type CapabilityDiagnosticCause,
  type CapabilityDiagnostics,
} from './operation-diagnostics.ts';

export type { CapabilityFailureCode } from './capability-failure-table.ts';

const CODES = Object.keys(CAPABILITY_FAILURES) as [CapabilityFailureCode, ...CapabilityFailureCode[]];
export const CapabilityFailureCodeSchema = z.enum(CODES);

/** The longest message, and the longest recovery instruction, of a failure. */
export const RECOVERY_LIMIT = 512;

const errorShape = {
  code: CapabilityFailureCodeSchema,
  message: z.string().max(RECOVERY_LIMIT),
  recovery: z.string().max(RECOVERY_LIMIT),
  retryable: z.boolean(),
};

export const CapabilityFailureEnvelopeV1Schema = z.strictObject({
  ok: z.literal(false),
  error: z.strictObject(errorShape),
});

/** For those who sent the header "x-ostrel-failure-contract" with the value "2". */
export const CapabilityFailureEnvelopeV2Schema = z.strictObject({
  schemaVersion: z.literal(2),
  ok: z.literal(false),
  error: z.strictObject({ ...errorShape, diagnostics: CapabilityDiagnosticsSchema }),
});

export const CapabilityFailureEnvelopeSchema = z.union([
  CapabilityFailureEnvelopeV2Schema,
  CapabilityFailureEnvelopeV1Schema,
]);
export type CapabilityFailureEnvelope = z.infer<typeof CapabilityFailureEnvelopeSchema>;

/** What a capability raises: a code, and no word of whatever caused it. */
export class CapabilityFailure extends Error {
  readonly code: CapabilityFailureCode;
  readonly recovery: string;
  readonly retryable: boolean;
  readonly diagnostics: CapabilityDiagnostics | undefined;

  constructor(code: CapabilityFailureCode, diagnostics?: CapabilityDiagnostics) {
    const { message, recovery, retryable } = CAPABILITY_FAILURES[code];
    super(message);
    this.name = 'CapabilityFailure';
    this.code = code;
    this.recovery = recovery;
    this.retryable = retryable;
    this.diagnostics = diagnostics;
  }
}

/** The envelope of any error. One that is no capability failure becomes `fallback`, and its text stays here. */
export function safeCapabilityFailure(
  error: unknown,
  fallback: CapabilityFailureCode = 'unavailable',
): CapabilityFailureEnvelope {
  const failure = error instanceof CapabilityFailure ? error : new CapabilityFailure(fallback);
  const { code, message, recovery, retryable, diagnostics } = failure;
  const plain = { code, message, recovery, retryable };
  return diagnostics
    ? { schemaVersion: 2, ok: false, error: { ...plain, diagnostics } }
    : { ok: false, error: plain };
}

/** True when this code proves that nothing was done. */
export function capabilityFailureRefusedBeforeActing(code: CapabilityFailureCode): boolean {
  return capabilityFailureEntry(code).refusedBeforeActing === true;
}

/** What a member reads of a failed tool call. The engine hands failures on as texts, so the code is found by its message. */
export function capabilityFailureUserSummary(error: unknown): string {
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : '';
  const code =
    error instanceof CapabilityFailure
      ? error.code
      : CODES.find((known) => text.startsWith(CAPABILITY_FAILURES[known].message));
  if (code === undefined) return text;
  // What follows the message is advice to the agent.
  const { summary, message } = capabilityFailureEntry(code);
  return summary ?? message;
}

const CAUSES_BY_SYSTEM_CODE: ReadonlyMap<unknown, CapabilityDiagnosticCause> = new Map([
  ...codes(
    'timeout',
    'ETIMEDOUT',
    'UND_ERR_CONNECT_TIMEOUT',
    'UND_ERR_HEADERS_TIMEOUT',
    'UND_ERR_BODY_TIMEOUT',
  ),
  ...codes('network', 'ECONNREFUSED', 'ECONNRESET', 'ECONNABORTED', 'EPIPE', 'ENOTFOUND', 'EAI_AGAIN'),
  ...codes('network', 'ENETDOWN', 'ENETUNREACH', 'EHOSTDOWN', 'EHOSTUNREACH', 'UND_ERR_SOCKET'),
  ...codes('access_denied', 'EACCES', 'EPERM'),
  ...codes('missing', 'ENOENT', 'ENOTDIR'),
  ...codes('storage_failure', 'ENOSPC', 'EDQUOT', 'EROFS', 'EIO', 'EMFILE', 'ENFILE'),
]);

const CAUSES_BY_NAME: ReadonlyMap<unknown, CapabilityDiagnosticCause> = new Map([
  ...codes('cancelled', 'AbortError'),
  ...codes('timeout', 'TimeoutError'),
  ...codes('invalid_response', 'SyntaxError', 'ZodError', '$ZodError'),
]);

function codes(cause: CapabilityDiagnosticCause, ...keys: readonly string[]) {
  return keys.map((key) => [key, cause] as const);
}

const MAX_CAUSE_DEPTH = 4;

/** Why an operation stopped, as capability diagnostics name it; "unknown" also without an error. */
export function capabilityDiagnosticCause(error: unknown): CapabilityDiagnosticCause {
  let otherwise: CapabilityDiagnosticCause = 'unknown';
  let held = error;
  for (let depth = 0; held instanceof Error && depth <= MAX_CAUSE_DEPTH; depth += 1) {
    if (held instanceof CapabilityFailure) {
      return held.diagnostics?.cause ?? capabilityFailureEntry(held.code).cause ?? otherwise;
    }
    const systemCode = 'code' in held ? held.code : undefined;
    const cause = CAUSES_BY_SYSTEM_CODE.get(systemCode) ?? CAUSES_BY_NAME.get(held.name);
    if (cause) return cause;
    // A request that failed says only this much; the system's code, when there is one, is in its cause.
    if (held instanceof TypeError && held.message === 'fetch failed') otherwise = 'network';
    held = held.cause;
  }
  return otherwise;
}
