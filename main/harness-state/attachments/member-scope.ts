import type { DesktopSessionController, DesktopSessionSnapshot } from '../../cloud/session.ts';
import { DesktopChatProductActionError } from '../../contracts/ipc/native-chat.ts';

export type MemberSession = Pick<DesktopSessionController, 'snapshot' | 'subscribe'>;

/** Who works where. Null while nobody does. */
export function sessionIdentity({
  phase,
  user,
  selectedOrganizationId,
}: DesktopSessionSnapshot): string | null {
  const isSignedIn = phase === 'authenticated' || phase === 'refreshing';
  return isSignedIn && user && selectedOrganizationId !== null
    ? `${user.id}:${selectedOrganizationId}`
    : null;
}

/** The identity of a member who may act in the organization. */
export function assertScope({ snapshot }: MemberSession, organizationId: string): string {
  const identity = sessionIdentity(snapshot);
  if (identity !== null && snapshot.selectedOrganizationId === organizationId) return identity;
  throw new DesktopChatProductActionError('unavailable');
}
