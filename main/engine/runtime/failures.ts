/*
 * Reduces whatever an activation threw to one error class with a short list of codes, and that
 * code to the reason shown in the engine's status. The first error stays attached as the cause.
 */
import type { WindowErrorName } from '../../contracts/ipc/error-names.ts';

type DesktopOpenCodeRuntimeErrorCode =
  | 'stopped'
  | 'already-active'
  | 'sidecar-startup-failed'
  | 'host-isolation-unavailable'
  | 'governed-config-invalid'
  | 'native-search-unavailable'
  | 'runtime-incompatible';

export class DesktopOpenCodeRuntimeError extends Error {
  override readonly name = 'DesktopOpenCodeRuntimeError' satisfies WindowErrorName;
  readonly code: DesktopOpenCodeRuntimeErrorCode;

  constructor(code: DesktopOpenCodeRuntimeErrorCode, options?: ErrorOptions) {
    super('The governed local AI harness could not be activated.', options);
    this.code = code;
  }
}

/** By code, not by class: the code that throws these is loaded only at the first activation. */
const CODE_BY_CAUSE: ReadonlyMap<unknown, DesktopOpenCodeRuntimeErrorCode> = new Map([
  ['native-search-unavailable', 'native-search-unavailable'],
  ['opencode-runtime-artifact-invalid', 'runtime-incompatible'],
  ['artifact-checksum-mismatch', 'runtime-incompatible'],
]);

export function normalizeActivationFailure(error: unknown): DesktopOpenCodeRuntimeError {
  if (error instanceof DesktopOpenCodeRuntimeError) return error;
  // 'artifact-checksum-mismatch' becomes 'runtime-incompatible'. An unlisted code, or a thrown
  // value that is no Error, finds nothing and ends as 'sidecar-startup-failed'.
  const code = CODE_BY_CAUSE.get(error instanceof Error && 'code' in error ? error.code : undefined);
  return new DesktopOpenCodeRuntimeError(code ?? 'sidecar-startup-failed', { cause: error });
}

export function activationFailureReason({ code }: DesktopOpenCodeRuntimeError): string {
  // These two codes tell why a call was refused, not what ails the engine, so they do not appear
  // as a status reason.
  return code === 'stopped' || code === 'already-active' ? 'sidecar-startup-failed' : code;
}
