import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { MemberOnboardingScope } from '../../contracts/product-api/member/scope.ts';
import type { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import type { CloudProductContext } from '../context/context.ts';

/** The records of the member that a request names, who must be the one that acts now. */
export async function recordsOf(
  context: CloudProductContext,
  { userId, organizationId }: MemberOnboardingScope,
): Promise<{ readonly scope: LocalDataScope; readonly records: SqliteDeviceStateRepository }> {
  const { scope } = await context.active();
  if (!scopesEqual(scope, { accountId: userId, organizationId })) {
    throw new ProductBoundaryError('auth_expired', 'The active account changed.');
  }
  return { scope, records: context.deviceState(scope) };
}
