import type { SessionErrorCode } from './session-errors.ts';

export type SessionPhase =
  | 'not_restored'
  | 'restoring'
  | 'refreshing'
  | 'authenticating'
  | 'authenticated'
  | 'signing_out'
  | 'signed_out'
  | 'failed';

export interface DesktopSessionUser {
  readonly id: string;
  readonly displayName: string;
  readonly email: string | null;
}

/** An organization that the member may work in. */
export interface OrganizationAccess {
  readonly id: string;
  readonly name: string;
  readonly role: string;
  readonly slug: string;
  readonly creatorEmailDomain: string | null;
  readonly websiteDomain: string | null;
}

export interface PendingInvitation {
  readonly id: string;
  readonly organizationName: string;
  readonly websiteDomain: string | null;
  readonly creatorEmailDomain: string | null;
}

/** Where the sign-in stands, for everybody to read. It never holds a credential. */
export interface DesktopSessionSnapshot {
  readonly phase: SessionPhase;
  /** One more at each change. */
  readonly sequence: number;
  readonly changedAt: string;
  readonly user: DesktopSessionUser | null;
  readonly organizations: readonly OrganizationAccess[];
  readonly selectedOrganizationId: string | null;
  readonly pendingInvitations: readonly PendingInvitation[];
  readonly errorCode?: SessionErrorCode;
  /** While "authenticated": the session is being confirmed again, or could not be for now. */
  readonly validation?: 'refreshing' | 'unavailable';
}

/** No errors mean success. */
export interface DesktopSessionResult {
  readonly errors: readonly { readonly code: SessionErrorCode }[];
  readonly snapshot: DesktopSessionSnapshot;
}
