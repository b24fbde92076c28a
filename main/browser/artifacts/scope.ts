/*
 * Compares a remembered scope with the present sign-in: account and organization must both match,
 * and without a sign-in the answer is false.
 */
import { signedInScope, type MemberSession } from '../../cloud/session.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';

export type SessionView = Pick<MemberSession, 'snapshot'>;

/** Whether this member still works in this organization. */
export function isCurrentScope({ snapshot }: SessionView, scope: LocalDataScope): boolean {
  const current = signedInScope(snapshot);
  return current?.accountId === scope.accountId && current.organizationId === scope.organizationId;
}
