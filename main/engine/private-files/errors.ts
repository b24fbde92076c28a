/**
 * Gives refusals one error class, with a machine-readable reason and a fixed message looked up by
 * that reason. Checks throw it through refuseUnless, and findPrivateRuntimeError gets it back out
 * of errors that wrap it. The messages carry no path or file content.
 */
const FILES_REFUSED = 'OpenCode private runtime files were refused';
/**
 * Also ends the walk when a chain of causes loops back on itself.
 */
const MAX_CAUSE_DEPTH = 4;

/**
 * The keys are the source of the reason type, so a new refusal starts with an entry here. Three
 * reasons share one message and can be told apart only by the reason.
 */
const MESSAGES = {
  'runtime-path-relative': 'OpenCode private runtime path must be absolute',
  'runtime-path-root': 'OpenCode private runtime cannot be a filesystem root',
  'runtime-non-directory': 'OpenCode private runtime contains a non-directory',
  'runtime-access-denied': FILES_REFUSED,
  'runtime-busy': FILES_REFUSED,
  'runtime-not-empty': FILES_REFUSED,
  'config-size': 'OpenCode configuration exceeds its byte limit',
  'config-json': 'OpenCode configuration is invalid JSON',
  'config-not-object': 'OpenCode configuration must be an object',
  'config-location': 'OpenCode configuration location is invalid',
  'config-not-sealed': 'OpenCode configuration is not sealed',
  'config-not-authoritative': 'OpenCode configuration directory is not authoritative',
  'config-changed': 'OpenCode configuration changed after materialization',
  'config-unremovable': 'OpenCode configuration cannot be safely removed',
  'config-excess-entries': 'OpenCode configuration directory has excess entries',
  'config-contaminated': 'OpenCode configuration directory is contaminated',
  'global-config-location': 'OpenCode global config location is invalid',
  'global-config-early': 'OpenCode global config initialized too early',
  'guard-not-sealed': 'OpenCode dependency guard is not sealed',
  'guard-contaminated': 'OpenCode dependency guard is contaminated',
  'guard-invalid': 'OpenCode dependency guard is invalid',
  'guard-changed': 'OpenCode dependency guard changed after materialization',
} as const;

export type PrivateRuntimeReason = keyof typeof MESSAGES;

export class OpenCodePrivateRuntimeError extends Error {
  override readonly name = 'OpenCodePrivateRuntimeError';
  readonly code = 'opencode-private-runtime-invalid';
  readonly reason: PrivateRuntimeReason;

  constructor(reason: PrivateRuntimeReason, options?: ErrorOptions) {
    super(MESSAGES[reason], options);
    this.reason = reason;
  }
}

/**
 * The assertion signature narrows types after the call: once `value !== undefined` has been passed
 * in, the compiler drops undefined.
 */
export function refuseUnless(holds: boolean, reason: PrivateRuntimeReason): asserts holds {
  if (!holds) throw new OpenCodePrivateRuntimeError(reason);
}

export function findPrivateRuntimeError(error: unknown): OpenCodePrivateRuntimeError | null {
  // The error itself is the first one examined, so at most it and three nested causes are seen. A
  // cause that is not an Error ends the search with null.
  for (let depth = 0, cause = error; depth < MAX_CAUSE_DEPTH && cause instanceof Error; depth += 1) {
    if (cause instanceof OpenCodePrivateRuntimeError) return cause;
    cause = cause.cause;
  }
  return null;
}
