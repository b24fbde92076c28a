/*
 * Reads an organization's roster and changes single memberships. Reads come as a list, as a search
 * or as the names of given ids, the first two in pages. The changes share one route: `target`
 * names the member, the function adds its own fields and expected revision, and `change` calls the
 * procedure and maps the returned row. Each change therefore resolves to the updated membership,
 * whose revision the caller needs for the next one.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { areDistinct } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { mapMembership, type MembershipRecord } from '../mappers/organization.ts';
import { MEMBERSHIP_COLUMNS } from '../shared/columns.ts';
import { assertPageLimit, callPage, readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { invalidRow } from '../shared/row-values.ts';
import { equals } from '../shared/reads.ts';

/**
 * Bounds both the ids asked for and the entries returned by `loadProfiles`; a caller with more ids
 * has to split them into several calls.
 */
export const ORGANIZATION_PROFILE_SET_LIMIT = 200;
const MAX_ROSTER_SEARCH_LENGTH = 120;

/**
 * Strict objects, so an entry with an extra field makes the reply malformed. The ids must differ,
 * which lets a caller build a map by user id without one name overwriting another.
 */
const ProfileSetSchema = z
  .array(z.strictObject({ display_name: z.string().min(1).max(120), user_id: UuidSchema }))
  .max(ORGANIZATION_PROFILE_SET_LIMIT)
  .refine(
    (entries) => areDistinct(entries.map(({ user_id: userId }) => userId)),
    'Expected each member once.',
  );

/**
 * Needs 1 to 200 distinct ids. An empty list is refused too, so a caller with nothing to look up
 * should not call at all.
 */
const AskedProfilesSchema = z
  .array(UuidSchema)
  .min(1)
  .max(ORGANIZATION_PROFILE_SET_LIMIT)
  .refine(areDistinct, 'Expected each member once.');

export interface MemberName {
  readonly userId: string;
  readonly displayName: string;
}

/** The names of the given members. Those whom the organization does not know are left out. */
export async function loadProfiles(
  transport: CloudTransport,
  organizationId: string,
  userIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly MemberName[]> {
  // Checked before the call, so a bad list costs no request.
  if (!AskedProfilesSchema.safeParse(userIds).success) {
    throw invalidArgument('Organization profile set is invalid.');
  }
  const input = { target_organization_id: organizationId, target_user_ids: userIds };
  return mapOrganizationProfileSet(await transport.rpc('load_organization_profiles', input, signal));
}

/**
 * Takes the raw reply as unknown and throws when it does not fit, so one bad entry rejects the
 * whole set.
 */
export function mapOrganizationProfileSet(reply: unknown): readonly MemberName[] {
  return checkedReply(ProfileSetSchema, reply, 'Organization profile set is malformed.').map((entry) => ({
    userId: entry.user_id,
    displayName: entry.display_name,
  }));
}

export function listMembers(
  transport: CloudTransport,
  organizationId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<MembershipRecord>> {
  // Rows with the same `updated_at` are told apart by `user_id`. That is enough here because the
  // filter fixes the organization, within which a user id identifies the membership.
  return readPage(
    transport,
    {
      table: 'organization_members',
      columns: MEMBERSHIP_COLUMNS,
      filters: [equals('organization_id', organizationId)],
      orderColumn: 'updated_at',
      idColumn: 'user_id',
      ascending: true,
      map: mapMembership,
    },
    page,
    signal,
  );
}

export interface RosterRow extends MembershipRecord {
  readonly displayName: string;
}

export async function searchMembers(
  transport: CloudTransport,
  organizationId: string,
  query: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<RosterRow>> {
  // Throws on a bad limit before the query text is looked at or a request is made.
  assertPageLimit(page.limit);
  // Trimmed before it is measured, so 120 letters with spaces around them still pass. A query of
  // blanks becomes an empty string and is sent as such.
  const search = query.trim();
  if (search.length > MAX_ROSTER_SEARCH_LENGTH) {
    throw invalidArgument('Organization roster search must not exceed 120 characters.');
  }
  return callPage(
    transport,
    {
      procedure: 'search_organization_members',
      // On the first page `after` is missing and the spread adds nothing, so the two cursor keys
      // are absent and not null. On later pages both go together: the time says where the last
      // page ended, and the user id settles ties.
      input: (limit, after) => ({
        ...(after && { cursor_updated_at: after.value, cursor_user_id: after.id }),
        requested_page_size: limit,
        search_query: search,
        target_organization_id: organizationId,
      }),
      orderColumn: 'updated_at',
      idColumn: 'user_id',
      map: mapRosterRow,
    },
    page,
    signal,
  );
}

function mapRosterRow(row: PlainRecord): RosterRow {
  const name = row['display_name'];
  // Accepts 1 to 120 characters, the same bounds as in `ProfileSetSchema`. `invalidRow` does not
  // return, which is why `name` counts as a string below.
  if (typeof name !== 'string' || name.length < 1 || name.length > 120) {
    invalidRow('Organization roster row is malformed.');
  }
  // A roster row is a membership with a name added, so `mapMembership` checks and converts the
  // remaining columns.
  return { ...mapMembership(row), displayName: name };
}

/**
 * What the member changes have in common: which membership is meant, and the revision that the
 * caller takes it to be at.
 */
interface MemberChange {
  readonly organizationId: string;
  readonly userId: string;
  readonly expectedRevision: number;
}

export interface MemberDetails extends MemberChange {
  readonly departmentLabel: string | null;
  readonly jobTitle: string | null;
  readonly managerUserId: string | null;
  readonly teamLabel: string | null;
}

export interface MemberRole extends MemberChange {
  readonly role: string;
}

export interface MemberSuspension extends MemberChange {
  readonly suspended: boolean;
}

/** The member becomes the owner; the owner until now becomes an administrator. */
export interface OwnershipTransfer extends MemberChange {
  /**
   * A transfer touches two memberships and so needs two revisions: this one for the present owner,
   * and the inherited `expectedRevision` for the member who takes over.
   */
  readonly expectedOwnerRevision: number;
}

/**
 * Shared by the four changes below. The procedure must answer with the changed membership row,
 * because the result is mapped from it.
 */
async function change(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal: AbortSignal | undefined,
): Promise<MembershipRecord> {
  return mapMembership(asRow(await transport.rpc(procedure, input, signal)));
}

/**
 * Spread into each input under the names that the procedures share, so they have to agree on these
 * two parameters.
 */
const target = ({ organizationId, userId }: MemberChange) => ({
  target_organization_id: organizationId,
  target_user_id: userId,
});

export function updateMember(transport: CloudTransport, input: MemberDetails, signal?: AbortSignal) {
  // All four labels are sent on each update. A field that should stay as it is must be passed with
  // its present value, not with null.
  const details = {
    member_department_label: input.departmentLabel,
    member_job_title: input.jobTitle,
    member_manager_user_id: input.managerUserId,
    member_team_label: input.teamLabel,
    expected_revision: input.expectedRevision,
  };
  return change(transport, 'update_organization_member', { ...details, ...target(input) }, signal);
}

export function setMemberRole(transport: CloudTransport, input: MemberRole, signal?: AbortSignal) {
  const role = { expected_revision: input.expectedRevision, target_role: input.role };
  return change(transport, 'set_organization_member_role', { ...role, ...target(input) }, signal);
}

export function transferOwnership(transport: CloudTransport, input: OwnershipTransfer, signal?: AbortSignal) {
  // The names shift here: `expectedRevision`, the revision of the member who becomes owner,
  // travels as `expected_target_revision`.
  const revisions = {
    expected_owner_revision: input.expectedOwnerRevision,
    expected_target_revision: input.expectedRevision,
  };
  return change(transport, 'transfer_organization_ownership', { ...revisions, ...target(input) }, signal);
}

export function setMemberSuspended(transport: CloudTransport, input: MemberSuspension, signal?: AbortSignal) {
  // One procedure serves both directions: true suspends the member and false lifts the suspension.
  const suspension = { expected_revision: input.expectedRevision, suspended: input.suspended };
  return change(transport, 'set_organization_member_suspension', { ...suspension, ...target(input) }, signal);
}
