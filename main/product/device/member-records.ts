import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { MemberOnboardingScope } from '../../contracts/product-api/member/scope.ts';
import type { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import type { CloudProductContext } from '../context/context.ts';

/**
 * The records of the member that a request names, who must be the one that acts now. They never leave this device, so
 * that a typed draft is kept also while no sign-in can be had.
 */
export async function recordsOf(
  context: CloudProductContext,
  member: MemberOnboardingScope,
): Promise<{ readonly scope: LocalDataScope; readonly records: SqliteDeviceStateRepository }> {
  const open = context.openScope();
  const isOpen = scopesEqual(open, { accountId: member.userId, organizationId: member.organizationId });
  const scope = open !== null && isOpen ? open : (await context.assertSameMember(member)).scope;
  return { scope, records: context.deviceState(scope) };
}
