import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import {
  signedInScope,
  type DesktopSessionController,
  type DesktopSessionSnapshot,
} from '../../cloud/session.ts';
import type { LocalDataAccess, ProductLocalData } from './local-data.ts';

/** The signed-in member's account and the organization that they work in, or null. */
export function activeScope(snapshot: DesktopSessionSnapshot): LocalDataScope | null {
  return snapshot.phase === 'authenticated' ? signedInScope(snapshot) : null;
}

/** The stores of the member who is signed in now; while another member's are still open, there are none. */
export function activeAccess(
  { access }: Pick<ProductLocalData, 'access'>,
  session: Pick<DesktopSessionController, 'snapshot'>,
): LocalDataAccess | null {
  return access && scopesEqual(activeScope(session.snapshot), access.scope) ? access : null;
}
