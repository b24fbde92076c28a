/**
 * Gives failures one closed set of codes and one error class, whose message is the code itself, so
 * that callers can decide by code.
 */
export type AdapterErrorCode =
  | 'adapter_disposed'
  | 'operation_not_allowed'
  | 'configuration_rejected'
  | 'invalid_native_response'
  | 'operation_cancelled'
  | 'native_operation_failed'
  | 'download_stalled'
  | 'install_prepare_timeout'
  | 'install_handoff_timeout';

/** The only failure that leaves the adapter. Its cause is for diagnostics. */
export class NativeDesktopUpdaterAdapterError extends Error {
  override readonly name = 'NativeDesktopUpdaterAdapterError';
  readonly code: AdapterErrorCode;

  constructor(code: AdapterErrorCode, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/**
 * Returns an adapter error unchanged, so a timeout keeps its code through several catches.
 * Anything else becomes `native_operation_failed`.
 */
export function asAdapterError(error: unknown): NativeDesktopUpdaterAdapterError {
  if (error instanceof NativeDesktopUpdaterAdapterError) return error;
  return new NativeDesktopUpdaterAdapterError('native_operation_failed', { cause: error });
}
