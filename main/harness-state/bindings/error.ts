/**
 * The message is the same for each refusal, so callers tell them apart by `code`; `cause` can
 * carry the underlying error.
 */
export class HarnessSessionBindingStoreError extends Error {
  override readonly name = 'HarnessSessionBindingStoreError';
  readonly code: 'invalid_binding' | 'not_active' | 'permission_denied';

  constructor(code: HarnessSessionBindingStoreError['code'], options?: ErrorOptions) {
    super('The local harness session binding store is unavailable.', options);
    this.code = code;
  }
}
