/**
 * Gives every catalogue failure one fixed message and a code for callers to branch on. A failing
 * step run through catalogStage is wrapped under the code its caller chose, and assertOwner
 * reports through fail as well.
 */
type CatalogueErrorCode =
  | 'policy_scope_mismatch'
  | 'effective_configuration_unavailable'
  | 'catalog_resource_invalid'
  | 'model_capability_unavailable'
  | 'catalog_bound_exceeded'
  | 'runtime_catalog_unavailable'
  | 'local_mcp_unavailable'
  | 'governed_skills_unavailable';

export class ManagedDesktopHarnessCatalogError extends Error {
  override readonly name = 'ManagedDesktopHarnessCatalogError';
  readonly code: CatalogueErrorCode;

  constructor(code: CatalogueErrorCode, cause?: unknown) {
    // The options are left out when there is no cause, so the error then has no cause property at
    // all.
    super('The governed desktop catalog is unavailable.', cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

export function fail(code: CatalogueErrorCode, cause?: unknown): never {
  throw new ManagedDesktopHarnessCatalogError(code, cause);
}

/** Runs one step of a resolution; whatever it fails with becomes the cause of `code`. */
export async function catalogStage<Value>(
  code: CatalogueErrorCode,
  signal: AbortSignal | undefined,
  step: () => Promise<Value> | Value,
): Promise<Value> {
  try {
    return await step();
  } catch (error) {
    // Cancellation must surface as the abort reason, not disguised as a catalogue failure.
    signal?.throwIfAborted();
    return fail(code, error);
  }
}

/** A resource without an organization is shared by all. */
export function assertOwner(
  organizationId: string,
  resource: { readonly organizationId: string | null },
): void {
  // A null owner falls back to the caller's own organization, so the comparison holds.
  if ((resource.organizationId ?? organizationId) !== organizationId) fail('policy_scope_mismatch');
}
