/**
 * Failures share one message, so only `code`, and `cause` where it is given, tells a caller what
 * went wrong.
 */
export class HarnessSessionUiStateError extends Error {
  override readonly name = 'HarnessSessionUiStateError';
  readonly code: 'not_active' | 'permission_denied' | 'invalid_state' | 'conflict';

  constructor(code: HarnessSessionUiStateError['code'], options?: ErrorOptions) {
    super('The local session UI state operation failed.', options);
    this.code = code;
  }
}
