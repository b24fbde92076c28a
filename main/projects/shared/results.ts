/*
 * Builds the results that shared-workspace commands answer with. `listing` reads the member's
 * state and cloud records as they are in memory, so it awaits nothing and shows one moment.
 * `folderFailureResult` turns a failure that has a reason into a result and throws the others,
 * with a catalogue conflict reworded first.
 */
import { HarnessWorkspaceCatalogueError } from '../../contracts/harness/workspaces.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { SharedWorkspaceCommand } from '../../contracts/workspaces/shared-workspace-commands.ts';
import {
  emptySharedWorkspaceResult,
  type SharedWorkspaceResult,
} from '../../contracts/workspaces/shared-workspace-results.ts';
import { hasFailureReason, workspaceFileFailure } from '../markers/failures.ts';
import type { Member } from './member.ts';

type Kind = SharedWorkspaceCommand['kind'];
export type Command<Of extends Kind> = Extract<SharedWorkspaceCommand, { readonly kind: Of }>;
export type Result = SharedWorkspaceResult;

/**
 * Kinds that are not named here fall back to "listed" when their folder fails.
 */
const FAILURE_STATUS: Partial<Record<Kind, Result['status']>> = {
  check_send: 'confirm_send',
  check_accept: 'choose_workspace',
  fallback: 'choose_workspace',
};

export const workspaceChanged = () =>
  new ProductBoundaryError('conflict', 'This workspace changed. Open it again.', true);

/** The folder or the handle is taken. The cloud's failures have a code of the same name. */
export function isCatalogueConflict(error: unknown): boolean {
  return error instanceof HarnessWorkspaceCatalogueError && error.code === 'conflict';
}

/** A folder that cannot be used is an outcome for the window to explain; any other failure is thrown on. */
export function folderFailureResult(kind: Kind, error: unknown): Result {
  // A conflict leaves as an error rather than a result, so the caller's promise rejects.
  if (isCatalogueConflict(error)) throw workspaceChanged();
  if (!hasFailureReason(error)) throw error;
  return {
    ...emptySharedWorkspaceResult(FAILURE_STATUS[kind] ?? 'listed'),
    reason: workspaceFileFailure(error),
  };
}

/** Every shared folder that this device knows of. */
export function listing({ state, cloud }: Member): Result {
  const companyWorkspaces = cloud.companies.map(({ id, name, description, storageGuidance, sources }) => ({
    id,
    name,
    description,
    storageGuidance,
    standard: sources.some(({ distribution }) => distribution === 'standard'),
    sources: sources.map(({ label }) => label),
    added: state.link(id) !== undefined,
  }));
  // An entry is enough to drop a hint, even if the folder was found but not yet added.
  const unresolved = cloud.hints.filter(({ workspaceId }) => state.entry(workspaceId) === undefined);
  // Several hints can name one workspace. The map keeps one for each id, with the last label: A
  // "Docs", B "Plans", A "Notes" gives A "Notes", then B "Plans".
  const hints = new Map(unresolved.map(({ workspaceId: id, label }) => [id, { id, label }]));
  // Without companies the `companyWorkspaces` key is absent, not an empty list. An entry counts as
  // added once it has a `localId`, and only then carries a handle.
  return {
    ...emptySharedWorkspaceResult('listed'),
    ...(companyWorkspaces.length > 0 && { companyWorkspaces }),
    unresolvedHints: [...hints.values()],
    workspaces: state.entries.map(({ marker, label, localId, directory }) => ({
      id: marker.workspaceId,
      label,
      directory,
      memberIds: marker.memberIds,
      added: localId !== null,
      ...(localId !== null && { workspaceHandleId: localId }),
    })),
  };
}
