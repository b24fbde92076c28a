import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DesktopSessionSnapshot } from './snapshot.ts';

/** What a service needs to know who works where. */
export interface MemberSession {
  readonly snapshot: DesktopSessionSnapshot;
  subscribe(listener: (snapshot: DesktopSessionSnapshot) => void): () => void;
}

/** Who works in which organization; null while nobody does. */
export function signedInScope({
  phase,
  user,
  selectedOrganizationId,
}: DesktopSessionSnapshot): LocalDataScope | null {
  const isSignedIn = phase === 'authenticated' || phase === 'refreshing';
  if (!isSignedIn || !user || selectedOrganizationId === null) return null;
  return { accountId: user.id, organizationId: selectedOrganizationId };
}

/**
 * The same account with the same organization selected. Less than a scope: it also holds while the sign-in is being
 * restored or renewed, and for a member who has no organization yet.
 */
export function isSameMember(before: DesktopSessionSnapshot, after: DesktopSessionSnapshot): boolean {
  return before.user?.id === after.user?.id && before.selectedOrganizationId === after.selectedOrganizationId;
}

/** Calls the listener whenever the account or the organization changes. Returns the unsubscribe function. */
export function onMemberChange(
  session: MemberSession,
  listener: (before: DesktopSessionSnapshot, after: DesktopSessionSnapshot) => void,
): () => void {
  let last = session.snapshot;
  return session.subscribe((after) => {
    const before = last;
    last = after;
    if (!isSameMember(before, after)) listener(before, after);
  });
}

/** Runs work under a signal that also aborts when the member signs out or moves to another organization. */
export async function whileSameMember<Result>(
  session: MemberSession,
  signal: AbortSignal,
  run: (lifetime: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const began = signedInScope(session.snapshot);
  const changed = new AbortController();
  const unsubscribe = session.subscribe((after) => {
    if (began === null || !scopesEqual(began, signedInScope(after))) changed.abort();
  });
  try {
    return await run(AbortSignal.any([signal, changed.signal]));
  } finally {
    unsubscribe();
  }
}
