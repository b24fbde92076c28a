import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { LibraryBranch } from '../../repositories/records.ts';

/** Returns the item if the member's organization may use it; what is gone, foreign or something else is refused alike. */
export function readableBranch<Branch extends LibraryBranch>(
  branch: Branch | null,
  organizationId: string,
  componentType: LibraryBranch['componentType'],
): Branch {
  if (
    branch?.componentType === componentType &&
    branch.deletedAt === null &&
    (branch.organizationId ?? organizationId) === organizationId
  ) {
    return branch;
  }
  throw libraryAccessUnavailable();
}

/** For what a task is made or loaded from: of the items that belong to no organization, only the built-in ones are. */
export function assertReadableDefinitionBranch<Branch extends LibraryBranch>(
  branch: Branch | null,
  organizationId: string,
  componentType: LibraryBranch['componentType'],
): asserts branch is Branch {
  const { organizationId: owner, branchKind } = readableBranch(branch, organizationId, componentType);
  if (owner === null && branchKind !== 'built_in') throw libraryAccessUnavailable();
}

export function libraryAccessUnavailable(): ProductBoundaryError {
  return new ProductBoundaryError('forbidden', 'Library access is unavailable.');
}
