/** What went wrong in a session operation, as its result and the snapshot name it. */
export type SessionErrorCode =
  | 'cloud_unavailable'
  | 'session_invalid'
  | 'invalid_cloud_response'
  | 'local_session_read_failed'
  | 'local_session_clear_failed'
  | 'local_purge_failed'
  | 'remote_sign_out_failed'
  | 'interactive_sign_in_failed';

export type SessionRefusal =
  | 'cloud_unavailable'
  | 'session_not_authenticated'
  | 'organization_not_authorized'
  | 'interactive_sign_in_unavailable'
  | 'session_invalid';

/** "cloud_unavailable" means that the cloud did not confirm the session for now; the others, that the member must act. */
export class DesktopSessionControllerError extends Error {
  override readonly name = 'DesktopSessionControllerError';
  readonly code: SessionRefusal;

  constructor(code: SessionRefusal, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/** Ends a step of a validation and never leaves it. */
export class InternalSessionFailure extends Error {
  override readonly name = 'InternalSessionFailure';
  readonly code: 'cloud_unavailable' | 'invalid_cloud_response' | 'session_invalid';

  constructor(code: InternalSessionFailure['code'], options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}
