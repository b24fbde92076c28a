/*
 * Loads what a signed-in member needs at the start: their profile, a page of memberships, the
 * organizations behind that page and the invitations still open to them. The profile and the
 * memberships are read in parallel; the organizations wait for the ids in the memberships, and the
 * invitations come last. A failure in the first three reads fails the whole call, while a failed
 * invitation read gives an empty list. The functions keep no state, so the next page is asked for
 * with the returned cursor.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport, SelectRequest } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import {
  mapMembership,
  mapOrganization,
  mapProfile,
  type MembershipRecord,
  type OrganizationRecord,
  type ProfileRecord,
} from '../mappers/organization.ts';
import { MEMBERSHIP_COLUMNS, ORGANIZATION_COLUMNS, PROFILE_COLUMNS } from '../shared/columns.ts';
import { assertPageLimit, decodeCursor, readPage, type PageRequest } from '../shared/paging.ts';
import { equals, readOne } from '../shared/reads.ts';

/**
 * The list is accepted or refused as a whole: one malformed entry, or a 101st one, fails the
 * parse, and `readPendingInvitations` then reports none. A domain that is missing from the reply
 * becomes null.
 */
const PendingInvitationsSchema = z
  .array(
    z.object({
      id: UuidSchema,
      organizationName: z.string().min(1).max(160),
      websiteDomain: z.string().min(1).max(253).nullable().default(null),
      creatorEmailDomain: z.string().min(1).max(253).nullable().default(null),
    }),
  )
  .max(100);
type PendingInvitations = z.infer<typeof PendingInvitationsSchema>;

const INVITATIONS_PATIENCE_MS = 5000;

export interface CurrentUser {
  readonly profile: ProfileRecord;
  readonly memberships: readonly MembershipRecord[];
  readonly nextMembershipCursor: string | null;
  /** Those of the memberships, by name. */
  readonly organizations: readonly OrganizationRecord[];
  /** With the first page only. */
  readonly pendingInvitations: PendingInvitations;
}

/** Reads who the member is and where they belong, a page of memberships at a time. */
export async function bootstrapCurrentUser(
  transport: CloudTransport,
  userId: string,
  page: PageRequest = { limit: 100 },
  signal?: AbortSignal,
): Promise<CurrentUser> {
  // Both reads start at once, so a bad page has to be found before either.
  assertPageLimit(page.limit);
  // Called for its check alone; the decoded value is not kept, because `readPage` receives the
  // page itself.
  decodeCursor(page.after);
  const [profile, memberships] = await Promise.all([
    loadProfile(transport, userId, signal),
    readPage(
      transport,
      {
        table: 'organization_members',
        columns: MEMBERSHIP_COLUMNS,
        filters: [equals('user_id', userId)],
        orderColumn: 'updated_at',
        idColumn: 'organization_id',
        ascending: true,
        map: mapMembership,
        mustBeWhole: true,
      },
      page,
      signal,
    ),
  ]);
  // A null from `loadProfile` means that no row matched. It becomes an error here because
  // `CurrentUser` has no form without a profile.
  if (!profile) throw new CloudSupabaseError('not_found', 'Authenticated profile was not found.');
  const organizationIds = memberships.items.map(({ organizationId }) => organizationId);
  // An empty page skips the query, which would otherwise ask for an empty id list with a limit of
  // 0.
  const organizations = organizationIds.length
    ? await readOrganizations(transport, organizationIds, signal)
    : [];
  return {
    pendingInvitations: page.after ? [] : await readPendingInvitations(transport, signal),
    memberships: memberships.items,
    nextMembershipCursor: memberships.nextCursor,
    organizations: organizations.map(mapOrganization),
    profile,
  };
}

/**
 * Gives null for an unknown user and leaves it to the caller whether that is an error, as it is
 * for `bootstrapCurrentUser`.
 */
export async function loadProfile(
  transport: CloudTransport,
  userId: string,
  signal?: AbortSignal,
): Promise<ProfileRecord | null> {
  return readOne(
    transport,
    {
      table: 'profiles',
      columns: PROFILE_COLUMNS,
      filters: [equals('user_id', userId)],
      map: mapProfile,
    },
    signal,
  );
}

/**
 * The rows come back by name, not in the order of `ids`, so match them to memberships by id and
 * not by position. The limit equals the number of ids, which is enough because an id matches one
 * organization.
 */
async function readOrganizations(
  transport: CloudTransport,
  ids: readonly string[],
  signal?: AbortSignal,
): Promise<readonly PlainRecord[]> {
  const request: SelectRequest = {
    table: 'organizations',
    columns: ORGANIZATION_COLUMNS,
    filters: [{ column: 'id', operator: 'in', value: ids }],
    order: [{ column: 'name', ascending: true }],
    limit: ids.length,
    signal,
  };
  try {
    // The await matters: without it a rejected select would leave the function before the catch
    // could see it.
    return await transport.select(request);
  } catch (error) {
    // A database without the `website_domain` column still serves the rest. The query is repeated
    // once without that column, and an error from the second attempt goes to the caller.
    if (!lacksWebsiteDomain(error)) throw error;
    const columns = ORGANIZATION_COLUMNS.filter((column) => column !== 'website_domain');
    return transport.select({ ...request, columns });
  }
}

/**
 * The status, code and exact message must all agree, so another failed query, even one about a
 * different missing column, is not retried.
 */
function lacksWebsiteDomain(error: unknown): boolean {
  return (
    error instanceof CloudSupabaseError &&
    error.status === 400 &&
    error.code === 'failed_precondition' &&
    error.message === 'column organizations.website_domain does not exist'
  );
}

/** Nobody's session depends on their invitations: without an answer there are none for now. */
async function readPendingInvitations(
  transport: CloudTransport,
  signal?: AbortSignal,
): Promise<PendingInvitations> {
  // Ends the wait after 5 seconds, or earlier when the caller's own signal aborts.
  const patience = deadlineSignal(INVITATIONS_PATIENCE_MS, signal && [signal]);
  try {
    return PendingInvitationsSchema.parse(
      await transport.rpc('list_my_organization_invitations', {}, patience),
    );
  } catch {
    // Tells the two kinds of abort apart. If the caller cancelled, that is thrown on; if just the
    // 5 seconds ran out, `signal` is not aborted and the list is empty.
    signal?.throwIfAborted();
    return [];
  }
}
