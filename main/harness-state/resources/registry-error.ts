type ResourceRegistryErrorCode =
  | 'invalid_resource'
  | 'permission_denied'
  | 'not_found'
  | 'attachment_too_large'
  | 'capacity_exceeded';

/** Why a handle or a path leads to nothing. What the file system said stays in the cause and is shown to nobody. */
export class HarnessResourceRegistryError extends Error {
  override readonly name = 'HarnessResourceRegistryError';
  readonly code: ResourceRegistryErrorCode;

  constructor(code: ResourceRegistryErrorCode, cause?: unknown) {
    super('The private harness resource is unavailable.', cause === undefined ? undefined : { cause });
    this.code = code;
  }
}
