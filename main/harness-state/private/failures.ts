/*
 * Reduces what goes wrong in the private operations to one error class with a short list of codes.
 * Code that decides against a request throws a `refusal`, while work that may fail by itself runs
 * inside `mapErrors`, which translates the failure and keeps it as the cause.
 */
import { HarnessWorkspaceCatalogueError } from '../../contracts/harness/workspaces.ts';
import type { WindowErrorName } from '../../contracts/ipc/error-names.ts';
import { HarnessSessionBindingStoreError } from '../bindings/error.ts';
import { HarnessSessionUiStateError } from '../chat-state/error.ts';
import { HarnessWorkspaceFileSearchError } from '../chat-state/workspace-search.ts';
import { HarnessResourceRegistryError } from '../resources/registry-error.ts';

/**
 * The invoker sends these with hyphens for underscores, so a code added here also needs its
 * hyphenated form in `FailureCodeSchema`.
 */
export type ApplicationErrorCode =
  | 'conflict'
  | 'connector_not_ready'
  | 'internal_error'
  | 'model_not_ready'
  | 'not_authorized'
  | 'not_found'
  | 'not_ready'
  | 'runtime_rotated'
  | 'skill_not_ready'
  | 'stale_selection';

export class DesktopPrivateHarnessApplicationError extends Error {
  override readonly name = 'DesktopPrivateHarnessApplicationError' satisfies WindowErrorName;
  readonly code: ApplicationErrorCode;

  constructor(code: ApplicationErrorCode, options?: ErrorOptions) {
    super('The private harness application operation failed.', options);
    this.code = code;
  }
}

/**
 * Carries no cause, which is why the invoker does not report a refusal to its failure observer.
 */
export function refusal(code: ApplicationErrorCode): DesktopPrivateHarnessApplicationError {
  return new DesktopPrivateHarnessApplicationError(code);
}

const STORE_CODES: ReadonlyMap<string, ApplicationErrorCode> = new Map([
  ['permission_denied', 'not_authorized'],
  ['not_active', 'not_ready'],
  ['not_found', 'not_found'],
  ['conflict', 'conflict'],
]);

/** A store's refusal keeps its meaning. Any other failure, of the cloud or the disk, may pass, and reads as not ready. */
export async function mapErrors<Value>(step: () => Promise<Value>): Promise<Value> {
  try {
    // The `await` is needed: a promise returned bare would reject outside this `try` and escape
    // the translation.
    return await step();
  } catch (cause) {
    // Calls to `mapErrors` can be nested, so an error that already has its code must keep it.
    if (cause instanceof DesktopPrivateHarnessApplicationError) throw cause;
    const isStoreError =
      cause instanceof HarnessSessionBindingStoreError ||
      cause instanceof HarnessResourceRegistryError ||
      cause instanceof HarnessWorkspaceCatalogueError ||
      cause instanceof HarnessWorkspaceFileSearchError ||
      cause instanceof HarnessSessionUiStateError;
    // A store's `permission_denied` becomes `not_authorized`, a store code missing from the map
    // becomes `internal_error`, and a plain file system error becomes `not_ready`.
    const code = isStoreError ? (STORE_CODES.get(cause.code) ?? 'internal_error') : 'not_ready';
    throw new DesktopPrivateHarnessApplicationError(code, { cause });
  }
}
