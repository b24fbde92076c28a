type SkillPackageAdapterCode =
  | 'input_invalid'
  | 'io_failure'
  | 'archive_invalid'
  | 'archive_unsupported'
  | 'archive_limit_exceeded'
  | 'destination_invalid'
  | 'destination_exists'
  | 'integrity_mismatch';

/** A package could not be read from, or written to, a folder or an archive. */
export class SkillPackageAdapterError extends Error {
  override readonly name = 'SkillPackageAdapterError';
  readonly code: SkillPackageAdapterCode;

  constructor(code: SkillPackageAdapterCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

export function refuse(code: SkillPackageAdapterCode, message: string, cause?: unknown): never {
  throw new SkillPackageAdapterError(code, message, cause === undefined ? undefined : { cause });
}

/** Lets a cancellation and an adapter's own refusal through, and wraps whatever else the platform threw. */
export function rethrowAsIo(error: unknown, message: string, signal: AbortSignal | undefined): never {
  signal?.throwIfAborted();
  if (error instanceof SkillPackageAdapterError) throw error;
  refuse('io_failure', message, error);
}

/** The member's sentence is chosen by these texts. */
export const LINKED_PATH = 'Filesystem path must not contain symbolic links.';
export const WRONG_ROOT = 'ZIP must contain exactly the expected package root directory.';
export const ROOT_IS_FILE = 'ZIP package root must be a directory.';
export const BAD_EXPECTED_NAME =
  'Expected package name must be lowercase kebab-case and at most 64 characters.';
