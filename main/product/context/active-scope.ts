import type { LocalDataScope } from '../../contracts/values/local-data.ts';
import type { DesktopSessionController, DesktopSessionSnapshot } from '../../cloud/session.ts';
import type { LocalDataAccess, ProductLocalData } from './local-data.ts';

/** The signed-in member's account and the organization that they work in, or null. */
export function activeScope({
  phase,
  user,
  selectedOrganizationId,
}: DesktopSessionSnapshot): LocalDataScope | null {
  if (phase !== 'authenticated' || !user || selectedOrganizationId === null) return null;
  return { accountId: user.id, organizationId: selectedOrganizationId };
}

/** The stores of the member who is signed in now; while another member's are still open, there are none. */
export function activeAccess(
  { access }: Pick<ProductLocalData, 'access'>,
  session: Pick<DesktopSessionController, 'snapshot'>,
): LocalDataAccess | null {
  const active = activeScope(session.snapshot);
  return active?.accountId === access?.scope.accountId &&
    active?.organizationId === access?.scope.organizationId
    ? access
    : null;
}
