/*
 * Reads a member's profile, memberships and organizations from a paged service and joins them into
 * one sorted list. `loadOrganizationAccess` asks for page after page, collects the records in two
 * maps keyed by organization id and checks each reply as it comes in; a failed check throws
 * `invalid_cloud_response`, so no partial result is returned. Memberships are paired with
 * organizations only after the last page, so the two may arrive on different pages.
 */
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { AuthUser } from '../auth/cloud-session.ts';
import { InternalSessionFailure } from './session-errors.ts';
import type { DesktopSessionUser, OrganizationAccess, PendingInvitation } from './snapshot.ts';

const ORGANIZATION_PAGE_LIMIT = 200;
const MAX_ORGANIZATION_PAGES = 5;

interface OrganizationRecord {
  readonly id: string;
  readonly creatorEmailDomain: string | null;
  readonly websiteDomain: string | null;
  readonly name: string;
  readonly revision: number;
  readonly slug: string;
  readonly status: string;
}

interface MembershipRecord {
  readonly organizationId: string;
  readonly role: string;
  readonly status: string;
  readonly userId: string;
}

export interface MemberPage {
  readonly profile: { readonly userId: string; readonly displayName: string };
  readonly memberships: readonly MembershipRecord[];
  readonly organizations: readonly OrganizationRecord[];
  /** With the first page only. */
  readonly pendingInvitations?: readonly PendingInvitation[];
  /** Handed back unread. */
  readonly nextMembershipCursor: unknown;
}

/** What a session asks of the organizations service. */
export interface OrganizationsPort {
  bootstrapCurrentUser(
    userId: string,
    page: { readonly after: unknown; readonly limit: number },
    signal?: AbortSignal,
  ): Promise<MemberPage>;
  recordInvitationDesktopLogin?(signal?: AbortSignal): Promise<unknown>;
  createOrganization?(
    input: {
      readonly idempotencyKey: string;
      readonly name: string;
      readonly slug: string;
      readonly websiteDomain: string;
    },
    signal?: AbortSignal,
  ): Promise<{ readonly id: string }>;
  acceptInvite?(inviteToken: string, signal?: AbortSignal): Promise<{ readonly organizationId: string }>;
}

export interface MemberAccess {
  readonly identity: DesktopSessionUser;
  readonly organizations: readonly OrganizationAccess[];
  readonly pendingInvitations: readonly PendingInvitation[];
}

/** Reads who the member is and where they may work. A reply that contradicts itself is refused whole. */
export async function loadOrganizationAccess(
  port: OrganizationsPort,
  user: Pick<AuthUser, 'id' | 'email'>,
  signal: AbortSignal,
): Promise<MemberAccess> {
  const memberships = new Map<string, MembershipRecord>();
  const organizations = new Map<string, OrganizationRecord>();
  let first: MemberPage | null = null;
  let after: unknown = null;
  // The first round runs with a null cursor; after that, a falsy cursor ends the loop.
  for (let index = 0; index === 0 || after; index += 1) {
    // A cursor still set after the fifth page brings `index` to 5, and 5 < 5 fails: the reply is
    // refused instead of returning a list cut short.
    assertReply(index < MAX_ORGANIZATION_PAGES);
    signal.throwIfAborted();
    const page = await port.bootstrapCurrentUser(user.id, { after, limit: ORGANIZATION_PAGE_LIMIT }, signal);
    first ??= page;
    assertReply(page.profile?.userId === user.id);
    for (const membership of page.memberships) {
      // The map spans the pages, so an organization with two memberships is refused even when they
      // arrive on different pages.
      assertReply(membership.userId === user.id && !memberships.has(membership.organizationId));
      memberships.set(membership.organizationId, membership);
    }
    for (const organization of page.organizations) {
      const known = organizations.get(organization.id);
      // An organization may appear again, but only unchanged: revision 3 on one page and 4 on the
      // next fails the comparison.
      assertReply(!known || sameOrganizationRecord(known, organization));
      organizations.set(organization.id, organization);
    }
    after = page.nextMembershipCursor;
  }
  // The loop runs at least once, so this holds; it narrows the type of `first` for the lines
  // below.
  assertReply(first !== null);
  return {
    identity: { displayName: first.profile.displayName, email: user.email, id: user.id },
    organizations: [...memberships.values()]
      .flatMap((membership) => accessOf(membership, organizations.get(membership.organizationId)))
      .toSorted(compareOrganizationAccess),
    pendingInvitations: first.pendingInvitations ?? [],
  };
}

function assertReply(holds: boolean): asserts holds {
  if (!holds) throw new InternalSessionFailure('invalid_cloud_response');
}

function sameOrganizationRecord(left: OrganizationRecord, right: OrganizationRecord): boolean {
  const keys = ['id', 'creatorEmailDomain', 'websiteDomain', 'name', 'revision', 'slug', 'status'] as const;
  return keys.every((key) => left[key] === right[key]);
}

function accessOf(
  membership: MembershipRecord,
  organization: OrganizationRecord | undefined,
): readonly OrganizationAccess[] {
  // A membership without an organization record gets `undefined` here and is dropped like an
  // inactive one, without refusing the reply.
  if (membership.status !== 'active' || organization?.status !== 'active') return [];
  const { id, name, slug, creatorEmailDomain, websiteDomain } = organization;
  return [{ id, name, role: membership.role, slug, creatorEmailDomain, websiteDomain }];
}

function compareOrganizationAccess(left: OrganizationAccess, right: OrganizationAccess): number {
  // Equal names fall back to the id, which is unique in the list, so the order does not depend on
  // how the pages arrived.
  return compareCodeUnits(left.name, right.name) || compareCodeUnits(left.id, right.id);
}
