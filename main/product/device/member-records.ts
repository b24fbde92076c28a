import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { MemberOnboardingScope } from '../../contracts/product-api/member/scope.ts';
import type { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import type { CloudProductContext } from '../context/context.ts';

/** The records of the member that a request names, who must be the one that acts now. */
export async function recordsOf(
  context: CloudProductContext,
  member: MemberOnboardingScope,
): Promise<{ readonly scope: LocalDataScope; readonly records: SqliteDeviceStateRepository }> {
  const { scope } = await context.assertSameMember(member);
  return { scope, records: context.deviceState(scope) };
}
