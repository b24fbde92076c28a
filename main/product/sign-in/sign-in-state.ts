/*
 * Turns session and local data snapshots into the states that the window shows around sign-in. The
 * functions only read what they are given; opening or removing data is left to the caller, which
 * acts on the kind of state returned. For a ready member the caller opens the data first and then
 * lets an obstacle there take precedence.
 */
import type { DesktopSessionSnapshot, OrganizationAccess } from '../../cloud/session.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import { LOCAL_OBSTACLES, type AuthState } from '../../contracts/product-api/auth/state.ts';
import { ORGANIZATION_ROLES, type OrganizationOption } from '../../contracts/product-api/people/people.ts';
import type { ProductLocalData } from '../context/local-data.ts';
import { initials } from '../people/display-person.ts';

/**
 * Shown when loading the state throws, or when the session failed for a reason other than being
 * invalid.
 */
export const SIGN_IN_UNAVAILABLE: AuthState = {
  kind: 'unavailable',
  message: 'Authentication is temporarily unavailable.',
};

/** Null unless the data on this computer stays closed until the member does something about it. */
export function localObstacle({ access, snapshot }: ProductLocalData): AuthState | null {
  // An error code outside the known obstacles gives null, as does data that is open despite an
  // error.
  const reason = LOCAL_OBSTACLES.find((known) => known === snapshot.errorCode);
  if (access || reason === undefined) return null;
  return { kind: 'unavailable', message: 'The data on this computer cannot be opened.', reason };
}

/** How the window shows a member who is signed in: ready to work, or still to choose where. */
export function signedInState(session: DesktopSessionSnapshot): AuthState {
  const { user, selectedOrganizationId, pendingInvitations } = session;
  if (!user) return { kind: 'unavailable', message: PRODUCT_DATA_UNAVAILABLE };
  const organizations = session.organizations.map(organizationOption);
  // Pending invitations are included only here, where the member has yet to choose an
  // organization.
  if (selectedOrganizationId === null) {
    return {
      kind: 'organization_required',
      userName: user.displayName,
      userEmail: user.email,
      pendingInvitations: [...pendingInvitations],
      organizations,
    };
  }
  // A selected organization that is no longer among the member's own means that access ended. The
  // caller removes the local data on this state, so it must not stand for a passing failure.
  const organization = organizations.find(({ id }) => id === selectedOrganizationId);
  if (!organization) return { kind: 'suspended', message: 'Organization access ended.' };
  return {
    kind: 'ready',
    organizationId: organization.id,
    organizationName: organization.name,
    userId: user.id,
    userName: user.displayName,
    userInitials: initials(user.displayName),
    userEmail: user.email,
    ...(organization.role === undefined ? {} : { organizationRole: organization.role }),
    organizations,
  };
}

function organizationOption(organization: OrganizationAccess): OrganizationOption {
  const { id, name, creatorEmailDomain, websiteDomain } = organization;
  // A role that is not in the known list is left out, and the organization itself stays available.
  const role = ORGANIZATION_ROLES.find((known) => known === organization.role);
  return { id, name, creatorEmailDomain, websiteDomain, ...(role === undefined ? {} : { role }) };
}
