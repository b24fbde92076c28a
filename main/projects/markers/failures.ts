export type WorkspaceFailureReason = 'missing' | 'permission_denied' | 'invalid_marker' | 'unavailable';

export class WorkspaceFileError extends Error {
  override readonly name: string = 'WorkspaceFileError';
  readonly reason: WorkspaceFailureReason;

  constructor(reason: WorkspaceFailureReason, options?: ErrorOptions) {
    super(reason, options);
    this.reason = reason;
  }
}

/** A sound file whose text is no marker. Unlike other invalid markers, it may be repaired. */
export class WorkspaceMarkerContentError extends WorkspaceFileError {
  override readonly name = 'WorkspaceMarkerContentError';

  constructor(options?: ErrorOptions) {
    super('invalid_marker', options);
  }
}

const REASONS: ReadonlyMap<unknown, WorkspaceFailureReason> = new Map([
  ['ENOENT', 'missing'],
  ['EACCES', 'permission_denied'],
  ['EPERM', 'permission_denied'],
  ['EROFS', 'permission_denied'],
  ['ELOOP', 'invalid_marker'],
  ['EIO', 'unavailable'],
]);
const OTHER_LOCAL_CODES: ReadonlySet<unknown> = new Set(['ENOTDIR', 'ENXIO', 'ETIMEDOUT']);

export function errorCode(error: unknown): unknown {
  return (error as { readonly code?: unknown } | null | undefined)?.code;
}

export function workspaceFileFailure(error: unknown): WorkspaceFailureReason {
  return error instanceof WorkspaceFileError
    ? error.reason
    : (REASONS.get(errorCode(error)) ?? 'unavailable');
}

/** The failures that a command reports as its result's `reason`. */
export function hasFailureReason(error: unknown): boolean {
  return error instanceof WorkspaceFileError || REASONS.has(errorCode(error));
}

/** True when the folder is at fault, and not the cloud, the catalogue or a change of account. */
export function isLocalWorkspaceFailure(error: unknown): boolean {
  return hasFailureReason(error) || OTHER_LOCAL_CODES.has(errorCode(error));
}
