import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductLibraryBranch } from '../reads/product-reads.ts';

/** Answers the item if the member's organization may use it; what is gone, foreign or something else is refused alike. */
export function readableBranch<Branch extends ProductLibraryBranch>(
  branch: Branch | null,
  organizationId: string,
  componentType: ProductLibraryBranch['componentType'],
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

export function libraryAccessUnavailable(): ProductBoundaryError {
  return new ProductBoundaryError('forbidden', 'Library access is unavailable.');
}
